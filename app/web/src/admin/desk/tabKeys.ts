/** Arrows, Home and End go from tab to tab, and choose where they arrive. */
export function moveByKeys(event: KeyboardEvent, choose: (tab: HTMLElement) => void): void {
  const tab = event.currentTarget as HTMLElement;
  const tabs = [...tab.closest('[role=tablist]')!.querySelectorAll<HTMLElement>('[role=tab]')];
  const at = tabs.indexOf(tab);
  const next = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  const chosen = tabs.at(next % tabs.length)!;
  chosen.focus();
  choose(chosen);
}

/** Only the chosen tab is reached by the Tab key. */
export function markTab(tab: HTMLElement, isChosen: boolean): void {
  tab.ariaSelected = String(isChosen);
  tab.tabIndex = isChosen ? 0 : -1;
}
