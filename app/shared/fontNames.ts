/** A font's name as CSS takes it, whatever is in it. */
export function quoted(family: string): string {
  return `'${family.replaceAll(/['\\]/g, '')}'`;
}
