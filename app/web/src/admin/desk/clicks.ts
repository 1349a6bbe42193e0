/** An attribute of the page's markup, and what a click on an element that has it does. */
export type Click = [attribute: `data-${string}`, act: (element: HTMLElement) => unknown];

/** The nearest element around the click that has one of the attributes acts, the first attribute before the others. */
export function routeClicks(clicks: Click[]): void {
  document.addEventListener('click', ({ target }) => {
    for (const [attribute, act] of clicks) {
      const element = (target as Element).closest<HTMLElement>(`[${attribute}]`);
      if (element) return void act(element);
    }
  });
}
