/** Lets the page wait behind a dialog. Returns what lets it go on, where it was. */
export function holdPage(dialog: HTMLElement): () => void {
  const pressed = document.activeElement as HTMLElement | null;
  const waiting = [...document.querySelectorAll<HTMLElement>('body > :not([inert])')].filter((part) => part !== dialog);
  for (const part of waiting) part.inert = true;
  return () => {
    for (const part of waiting) part.inert = false;
    pressed?.focus();
  };
}
