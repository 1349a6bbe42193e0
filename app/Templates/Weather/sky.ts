/*
 * Draws a sky by name as an inline SVG and sets its parts moving. SKIES turns the name into a list
 * of parts and SHAPES gives the markup of each; drawSky joins them and then finds drops, flakes,
 * clouds and flashes by class to animate them.
 */
import { empty, endless } from '../../graphics/endless.ts';

/** What each sky is made of. */
const SKIES: Record<string, string[]> = {
  sun: ['sun'],
  'sun and clouds': ['sun small', 'cloud'],
  clouds: ['cloud far', 'cloud'],
  rain: ['rain', 'cloud high'],
  snow: ['snow', 'cloud high'],
  thunder: ['cloud high', 'bolt'],
  fog: ['cloud high', 'fog'],
};
const CLOUD = 'M34 84a21 21 0 0 1-3-42 29 29 0 0 1 55-9 26 26 0 0 1 8 51z';
/** Three columns below the cloud, with two drops or flakes falling in each. */
const COLUMNS = [22, 46, 70, 22, 46, 70];
/**
 * Each part named in SKIES needs an entry here. The key is also the class of its group, so "cloud
 * far" is found as .cloud too.
 */
const SHAPES: Record<string, string> = {
  sun: '<circle cx="64" cy="60" r="38"/>',
  'sun small': '<circle cx="84" cy="36" r="27"/>',
  cloud: `<path d="${CLOUD}"/>`,
  'cloud far': `<path d="${CLOUD}" transform="translate(34 -8) scale(.8)"/>`,
  'cloud high': `<path d="${CLOUD}" transform="translate(0 -16)"/>`,
  rain: COLUMNS.map((x) => `<path class="drop" d="M${x} 84h15a15 15 0 0 1-15 15z"/>`).join(''),
  snow: COLUMNS.map((x) => `<circle class="flake" cx="${x + 7}" cy="90" r="7"/>`).join(''),
  bolt: '<path class="flash" d="M66 62 42 98h16l-7 28 31-40H65l10-24z"/>',
  fog: [92, 110].map((y, i) => `<rect x="${14 + i * 8}" y="${y}" width="${82 - i * 20}" height="10" rx="5"/>`).join(''),
};

export function drawSky(element: HTMLElement, name: string) {
  empty(element);
  // Upper and lower case make no difference; a name that isn't listed leaves the element empty.
  const parts = SKIES[name.toLowerCase()];
  if (!parts) return;
  // Later parts cover earlier ones, which is why rain and snow come before their cloud: the pieces
  // start behind it.
  element.innerHTML = `<svg viewBox="0 0 128 128">${parts.map((part) => `<g class="${part}">${SHAPES[part]}</g>`).join('')}</svg>`;
  fall(element.querySelectorAll('.drop'), 1300);
  fall(element.querySelectorAll('.flake'), 4200);
  for (const cloud of element.querySelectorAll('.cloud'))
    endless(cloud, { translate: ['-3px 0', '3px 0', '-3px 0'], easing: 'ease-in-out' }, 9000);
  // The flash is steady until 3.6 s, dips to a quarter at about 3.8 s and is back in full at 4.2
  // s.
  for (const flash of element.querySelectorAll('.flash'))
    endless(
      flash,
      [{ opacity: 1 }, { opacity: 1, offset: 0.86 }, { opacity: 0.25, offset: 0.9 }, { opacity: 1 }],
      4200,
    );
}

/** Each column is a little behind the one before, and its second piece half a fall behind the first. */
function fall(pieces: Iterable<Element>, duration: number) {
  // For drops of 1300 ms, piece 1 is shifted by 468 ms. Piece 3 shares the column of piece 0 and
  // gets (1.08 + 0.42) % 1 = 0.5, or 650 ms. Both ends of a fall are transparent, which hides the
  // jump back up.
  for (const [i, piece] of [...pieces].entries())
    endless(
      piece,
      { translate: ['0 -16px', '0 32px'], opacity: [0, 1, 1, 1, 0] },
      duration,
      ((i * 0.36 + (i > 2 ? 0.42 : 0)) % 1) * duration,
    );
}
