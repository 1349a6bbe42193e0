import '../shared/tokens.css';
import '../shared/display.css';
import './page.css';
import { stageStateFrom, steeringFrom } from '../../shared/stage.ts';
import { openDisplay, watchContact } from '../shared/display.ts';
import { Prompter } from './Prompter.ts';

const HELP_MS = 4000;

const element = (id: string) => document.getElementById(id)!;
const display = openDisplay(() => prompter.catchUp());
const prompter: Prompter = new Prompter(element('text'), display.clock, (steering) =>
  display.socket.emit(display.isTeam ? 'prompter:update' : 'prompter:local-update', steering),
);

/** What a controller told last, by the studio's clock and by the one of this display's server. */
let heard = { sourceId: '', generatedAt: 0, at: 0 };

display.follow('prompter:update', steeringFrom, (steering) => prompter.follow(steering, steering.generatedAt));
display.follow('stage-timer:update', stageStateFrom, ({ script, prompter: steering, generatedAt }) => {
  prompter.show(script);
  // The controller can't reach a team's prompters by an event of their own, and tells the same steering many times.
  if (!steering || steering.sourceId === heard.sourceId) return;
  // The word before may have been on its way for longer, and seems to be the later one.
  const isNewer = steering.generatedAt > heard.generatedAt;
  const at = Math.max(generatedAt - steering.age, isNewer ? heard.at : 0);
  heard = { ...steering, at };
  prompter.follow(steering, at);
});

watchContact(display, element('contact'));
document.body.classList.toggle('ndi', display.ndi);

// ---- steering on the display itself

const LINE = 90;
const keys: Record<string, () => void> = {
  ' ': () => prompter.run(),
  ArrowUp: () => prompter.moveBy(-LINE),
  ArrowDown: () => prompter.moveBy(LINE),
  PageUp: () => prompter.jumpBy(-1),
  PageDown: () => prompter.jumpBy(1),
  Home: () => prompter.moveBy(Number.NEGATIVE_INFINITY),
  End: () => prompter.moveBy(Number.POSITIVE_INFINITY),
  ArrowLeft: () => prompter.change('speed', -5),
  ArrowRight: () => prompter.change('speed', 5),
  '-': () => prompter.change('fontSize', -4),
  '+': () => prompter.change('fontSize', 4),
  '=': () => prompter.change('fontSize', 4),
  m: mirror,
};

function press(event: KeyboardEvent): void {
  const act = keys[event.key.length === 1 ? event.key.toLowerCase() : event.key];
  if (!act || event.ctrlKey || event.metaKey || event.altKey) return;
  event.preventDefault();
  act();
}
const turn = ({ deltaY, deltaMode }: WheelEvent) => prompter.moveBy(deltaMode ? deltaY * LINE : deltaY);

/** Only this display stands behind a glass; its address keeps that. */
function mirror(): void {
  const address = new URL(location.href);
  if (isMirrored()) address.searchParams.delete('mirror');
  else address.searchParams.set('mirror', '1');
  history.replaceState(null, '', address);
  showMirrored();
}
const isMirrored = () => new URLSearchParams(location.search).has('mirror');
const showMirrored = () => element('text').classList.toggle('mirrored', isMirrored());
showMirrored();

let helping: ReturnType<typeof setTimeout>;
function help(shown: boolean): void {
  element('help').hidden = !shown;
  document.body.classList.toggle('helped', shown);
}
function helpForAWhile(): void {
  help(true);
  clearTimeout(helping);
  helping = setTimeout(help, HELP_MS, false);
}
help(false);

/** There a page could catch the keys and the wheel of somebody who doesn't see what he moves. */
function isFramedByAnotherSite(): boolean {
  try {
    return top?.location.origin !== location.origin;
  } catch {
    return true;
  }
}

if (!isFramedByAnotherSite()) {
  addEventListener('keydown', press);
  addEventListener('wheel', turn, { passive: true });
  addEventListener('pointermove', helpForAWhile);
}
