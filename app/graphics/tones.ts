/** Never quite the ground: the plates of other graphics lie on it, and are to be seen. */
const LOWEST = 0.14;

/**
 * One of the flat colours that backgrounds are made of, between the lowest (0) and the primary colour (1). It follows
 * when the station's colours are changed.
 */
export function tone(part: number): string {
  const primary = 100 * (LOWEST + (1 - LOWEST) * part);
  return `color-mix(in oklab, var(--primary) ${primary.toFixed(1)}%, var(--ground))`;
}
