import { empty, endless } from '../../graphics/endless.ts';

/** What each sky is made of. */
const SKIES: Record<string, string[]> = {
  sun: ['sun'],
  'sun and clouds': ['sun small', 'cloud'],
  clouds: ['cloud far', 'cloud'],
  rain: ['cloud', 'rain'],
  snow: ['cloud', 'snow'],
  thunder: ['cloud', 'bolt'],
  fog: ['cloud', 'fog'],
};
const CLOUD = 'M34 84a21 21 0 0 1-3-42 29 29 0 0 1 55-9 26 26 0 0 1 8 51z';
const SHAPES: Record<string, string> = {
  sun: '<circle cx="64" cy="60" r="38"/>',
  'sun small': '<circle cx="84" cy="36" r="27"/>',
  cloud: `<path d="${CLOUD}"/>`,
  'cloud far': `<path d="${CLOUD}" transform="translate(34 -8) scale(.8)"/>`,
  rain: [36, 60, 84].map((x) => `<path class="drop" d="M${x} 92h9a9 9 0 0 1-9 9z"/>`).join(''),
  snow: [38, 62, 86].map((x) => `<circle class="drop" cx="${x}" cy="98" r="5"/>`).join(''),
  bolt: '<path class="flash" d="M66 74 46 104h14l-6 24 26-34H65l9-20z"/>',
  fog: [96, 110].map((y, i) => `<rect x="${20 + i * 14}" y="${y}" width="78" height="7" rx="3.5"/>`).join(''),
};

export function drawSky(element: HTMLElement, name: string) {
  empty(element);
  const parts = SKIES[name.toLowerCase()];
  if (!parts) return;
  element.innerHTML = `<svg viewBox="0 0 128 128">${parts.map((part) => `<g class="${part}">${SHAPES[part]}</g>`).join('')}</svg>`;
  for (const [i, drop] of element.querySelectorAll('.drop').entries())
    endless(drop, { translate: ['0 -14px', '0 18px'], opacity: [0, 1, 1, 0] }, 1800, i * 1100);
  for (const cloud of element.querySelectorAll('.cloud'))
    endless(cloud, { translate: ['-3px 0', '3px 0', '-3px 0'], easing: 'ease-in-out' }, 9000);
  for (const flash of element.querySelectorAll('.flash'))
    endless(
      flash,
      [{ opacity: 1 }, { opacity: 1, offset: 0.86 }, { opacity: 0.25, offset: 0.9 }, { opacity: 1 }],
      4200,
    );
}
