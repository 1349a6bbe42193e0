/** A flat colour on the way from the ground (0) to the primary colour (1). It follows when the colours are changed. */
export function tone(part: number): string {
  return `color-mix(in oklab, var(--primary) ${(part * 100).toFixed(1)}%, var(--ground))`;
}
