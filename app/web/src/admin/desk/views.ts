import { part } from './page.ts';
import { updateSignalChain } from './signalChain.ts';
import { state, VALID_VIEWS, type View } from './state.ts';
import { markTab, moveByKeys } from './tabKeys.ts';

const isView = (name: string): name is View => (VALID_VIEWS as readonly string[]).includes(name);
const tabs = () => document.querySelectorAll<HTMLElement>('[data-admin-view]');

/** Shows one of the page's views; another name shows the inbox. */
export function activateView(name: string, updateHash = true): void {
  const view = isView(name) ? name : 'mail';
  state.view = view;
  for (const tab of tabs()) markTab(tab, tab.dataset.adminView === view);
  for (const panel of document.querySelectorAll<HTMLElement>('[data-admin-panel]')) {
    panel.hidden = panel.dataset.adminPanel !== view;
  }
  if (updateHash) history.replaceState(history.state, '', `#${view}`);
  updateSignalChain();
}

/** From a key in another view, which hides itself by that: whoever pressed it goes along, to the tab or to a part. */
export function openView(view: string, name = `${view}Tab`): void {
  activateView(view);
  part(name).focus();
}

/** The address names the view, at the start and whenever it changes. */
export function followAddress(): void {
  const named = () => location.hash.slice(1);
  activateView(named(), false);
  addEventListener('hashchange', () => {
    if (isView(named())) activateView(named(), false);
  });
  for (const tab of tabs()) {
    tab.addEventListener('keydown', (event) => moveByKeys(event, (chosen) => activateView(chosen.dataset.adminView!)));
  }
}
