/*
 * Connects a toolbar and a canvas with a browser page that runs elsewhere. Commands and input go
 * out through `link`; the page's state and its pictures come back the same way. The buttons and
 * the address follow the reported state, not what was asked for.
 */
import type { BrowserControls } from '../../src/browser/toolbar-bridge.ts';
import './web-browser.css';

const link = (window as unknown as { torvaBrowser: BrowserControls }).torvaBrowser;
const button = (id: string) => document.querySelector<HTMLButtonElement>(`#${id}`)!;
const address = document.querySelector<HTMLInputElement>('#address')!;
const status = document.querySelector('output')!;
const canvas = document.querySelector('canvas')!;
const painting = canvas.getContext('2d')!;

function say(text: string, isProblem: boolean): void {
  status.textContent = isProblem ? `▲ ${text}` : text;
  status.title = text;
  status.classList.toggle('problem', isProblem);
}

function command(...wish: Parameters<BrowserControls['command']>): void {
  link.command(...wish).catch((error: Error) => say(error.message, true));
}

for (const name of ['back', 'forward', 'reload'] as const) button(name).addEventListener('click', () => command(name));
document.querySelector('form')!.addEventListener('submit', (event) => {
  event.preventDefault();
  // While the field has the focus, `onState` leaves its text alone; without this the address would
  // not follow the page.
  address.blur();
  const typed = address.value.trim();
  if (typed) command('go', /^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`);
});

link.onState(({ url, back, forward, loading, error }) => {
  if (document.activeElement !== address) address.value = url;
  button('back').disabled = !back;
  button('forward').disabled = !forward;
  say(error || (loading ? 'Loading…' : ''), Boolean(error));
});
let lastArrived = 0;
let lastPainted = 0;
link.onPicture(async (jpeg) => {
  const number = ++lastArrived;
  // If picture 5 is ready before picture 4, `lastPainted` is 5 and 4 is dropped.
  const bitmap = await createImageBitmap(new Blob([jpeg as Uint8Array<ArrayBuffer>]));
  // They are decoded side by side: an older one may be ready last.
  if (number > lastPainted) {
    lastPainted = number;
    painting.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  }
  // Frees the decoded picture at once, painted or not, rather than whenever garbage is collected.
  bitmap.close();
});

// The page lives elsewhere: what happens in its picture is told to it.
const MOUSE = [
  ['pointermove', 'move'],
  ['pointerdown', 'press'],
  ['pointerup', 'release'],
] as const;
/**
 * From the size on screen to the canvas's own pixels: at 640 shown for 1280, an offset of 100
 * becomes 200.
 */
const placeOf = ({ offsetX, offsetY }: MouseEvent) => ({
  x: (offsetX / canvas.clientWidth) * canvas.width,
  y: (offsetY / canvas.clientHeight) * canvas.height,
});

for (const [name, action] of MOUSE) {
  canvas.addEventListener(name, (event) => {
    // A drag that leaves the canvas still reports its moves and its release here.
    if (action === 'press') canvas.setPointerCapture(event.pointerId);
    // A move without a change of buttons has `button` -1, which is sent as 0.
    link.input({ kind: 'mouse', action, ...placeOf(event), button: Math.max(0, event.button), clicks: clicks(event) });
  });
}

let lastPress = { time: 0, clicks: 0 };
/** Presses that follow each other closely are one double or triple click. */
function clicks({ type, timeStamp }: MouseEvent): number {
  if (type === 'pointerdown') {
    // Presses at 1000, 1300 and 1600 ms count 1, 2, 3; one at 2100 starts again at 1. A release
    // repeats its press's count.
    lastPress = { time: timeStamp, clicks: timeStamp - lastPress.time < 400 ? lastPress.clicks + 1 : 1 };
  }
  return type === 'pointermove' ? 0 : lastPress.clicks;
}

canvas.addEventListener('contextmenu', (event) => event.preventDefault());
canvas.addEventListener(
  'wheel',
  (event) => {
    event.preventDefault();
    link.input({ kind: 'wheel', ...placeOf(event), deltaX: event.deltaX, deltaY: event.deltaY });
  },
  { passive: false },
);
for (const [name, action] of [['keydown', 'press'] as const, ['keyup', 'release'] as const]) {
  canvas.addEventListener(name, (event) => {
    event.preventDefault();
    const { key, code, keyCode, altKey, ctrlKey, metaKey, shiftKey } = event;
    // One bit for each key: Ctrl with Shift gives 2 + 8 = 10.
    const modifiers = Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
    link.input({ kind: 'key', action, key, code, keyCode, modifiers });
  });
}
