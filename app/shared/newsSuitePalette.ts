import { defaultColours, type GraphicColours, isColour, readColours } from './graphicColours.ts';
import { isRecord } from './looseValues.ts';

/** One palette per rundown; the four News graphics draw their colours from it. */
export type NewsSuitePalette = GraphicColours;

/** By the template's file name. */
export const isNewsGraphic = (template: string): boolean => /^News(Headline|Spotlight|Ticker|Badge)\//.test(template);

export function defaults(): NewsSuitePalette {
  return { ...defaultColours };
}

/** The palette a value stands for: missing colours are the default ones, a wrong one is refused by name. */
export function validate(value: unknown): NewsSuitePalette {
  if (!isRecord(value)) throw new Error('Colours must be an object.');
  for (const name of Object.keys(defaultColours)) {
    const colour = (value as Record<string, unknown>)[name];
    if (colour !== undefined && !isColour(colour)) throw new Error(`Colour "${name}" must be written as #rrggbb.`);
  }
  return readColours(value);
}
