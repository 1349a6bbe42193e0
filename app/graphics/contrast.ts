import type { GraphicColours } from '../shared/graphicColours.ts';

const READABLE = 4.5;

/** Sets the station's colours on a graphic, with what can be read on each of them. */
export function paint(element: HTMLElement, colours: GraphicColours) {
  const { ground, text, muted, primary, accent } = colours;
  const onGround = readable([text], ground);
  const shown: Record<keyof GraphicColours | 'on-primary' | 'on-accent', string> = {
    ground,
    text: onGround,
    muted: readable([muted, text], ground),
    primary,
    accent,
    'on-primary': readable([onGround, ground], primary),
    'on-accent': readable([ground, onGround], accent),
  };
  for (const [name, colour] of Object.entries(shown)) element.style.setProperty(`--${name}`, colour);
}

/** The first of the colours that can be read on the ground; else white or black, whichever stands out more. */
function readable(wanted: string[], ground: string): string {
  const found = wanted.find((colour) => contrast(colour, ground) >= READABLE);
  return found ?? (contrast('#ffffff', ground) > contrast('#000000', ground) ? '#ffffff' : '#000000');
}

function contrast(one: string, other: string): number {
  const ratio = light(one) / light(other);
  return Math.max(ratio, 1 / ratio);
}

export function isDark(colour: string): boolean {
  return contrast(colour, '#ffffff') > contrast(colour, '#000000');
}

/** Relative luminance, with the flare of a screen. */
function light(hex: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const value = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return value <= 0.04 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return red * 0.2126 + green * 0.7152 + blue * 0.0722 + 0.05;
}
