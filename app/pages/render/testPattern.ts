interface TestPattern {
  enabled: boolean;
  /** When the first pip sounds; one follows every second. */
  startAtMs?: number;
  frameRate?: number;
  outputLabel?: string;
}

const BARS = ['#bfbfbf', '#bfbf00', '#00bfbf', '#00bf00', '#bf00bf', '#bf0000', '#0000bf'];

/** Colour bars with a white flash at every pip and a hand that turns once a second: sound and picture can be compared. */
export function showTestPattern({ enabled, startAtMs = Date.now(), frameRate, outputLabel }: TestPattern): void {
  document.querySelector('#test-pattern')?.remove();
  if (!enabled) return;
  const pattern = document.createElement('div');
  pattern.id = 'test-pattern';
  const bars = BARS.map((colour, index) => `${colour} ${(index * 100) / 7}% ${((index + 1) * 100) / 7}%`);
  pattern.style.cssText = `display: grid; place-content: center; justify-items: center; gap: 24px; z-index: 1;
    font: 600 64px system-ui; color: #fff; background: linear-gradient(90deg, ${bars})`;
  const dial = part(pattern, 'width: 320px; height: 320px; border-radius: 50%; background: #000; position: relative');
  const hand = part(dial, 'position: absolute; left: 156px; top: 16px; width: 8px; height: 144px; background: #fff');
  hand.style.transformOrigin = '50% 100%';
  part(pattern, 'background: #000; padding: 8px 32px').textContent = `${outputLabel ?? ''} · ${frameRate ?? ''} fps`;
  document.body.append(pattern);

  // a picture is on its way for about as long as it is shown, and the pip meets it on the output
  const ahead = frameRate ? 1000 / frameRate : 0;
  const sinceFirstPip = Date.now() - startAtMs + ahead;
  const everySecond = { duration: 1000, iterations: Number.POSITIVE_INFINITY };
  const turn = hand.animate({ rotate: ['0turn', '1turn'] }, everySecond);
  const flash = dial.animate({ background: ['#fff', '#fff', '#000', '#000'], offset: [0, 0.08, 0.08, 1] }, everySecond);
  for (const animation of [turn, flash]) animation.currentTime = ((sinceFirstPip % 1000) + 1000) % 1000;
}

function part(parent: HTMLElement, style: string): HTMLElement {
  const element = document.createElement('div');
  element.style.cssText = style;
  parent.append(element);
  return element;
}
