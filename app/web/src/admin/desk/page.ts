export { copyOf, part, say } from '../../scripts/page.ts';

/** Writes a value into the page; what isn't known leaves there what stands. */
export function setText(id: string, value: unknown): void {
  const element = document.getElementById(id);
  if (element && value !== undefined && value !== null) element.textContent = String(value);
}

/** What stands in a list's place: that it is empty, or why it isn't there. */
export function note(title: string, words = ''): HTMLElement {
  const element = document.createElement('div');
  element.className = 'none';
  const heading = document.createElement('b');
  heading.textContent = title;
  element.append(...(words ? [heading, words] : [title]));
  return element;
}

/** Scripts of this page are read before the page is. */
export function whenReady(start: () => unknown): void {
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', start);
  else start();
}
