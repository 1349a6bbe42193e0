import { part } from '../desk/page.ts';
import { updateSignalChain } from '../desk/signalChain.ts';
import { state } from '../desk/state.ts';
import { markTab } from '../desk/tabKeys.ts';
import { getCampaignHtml } from './emailHtml.ts';

const VIEWS = ['build', 'html', 'preview'] as const;
type BuilderView = (typeof VIEWS)[number];

const isBuilderView = (name: string): name is BuilderView => (VIEWS as readonly string[]).includes(name);

/** The blocks, the source, or the e-mail as its readers see it. */
export function setBuilderView(view: string): void {
  if (!isBuilderView(view)) return;
  state.builderView = view;
  for (const tab of document.querySelectorAll<HTMLElement>('[data-builder-view]')) {
    markTab(tab, tab.dataset.builderView === view);
  }
  for (const panel of document.querySelectorAll<HTMLElement>('[data-builder-panel]')) {
    panel.hidden = panel.dataset.builderPanel !== view;
  }
  updatePreview();
  updateSignalChain();
}

/** Shows the e-mail as it is now; the source isn't touched while somebody writes in it. */
export function updatePreview(): void {
  const html = getCampaignHtml();
  const frame = part<HTMLIFrameElement>('emailPreviewFrame');
  // Hidden, it isn't filled: until it has a size, Chromium would leave it blank also when it is shown.
  if (frame.offsetWidth > 0) frame.srcdoc = html;
  const source = part<HTMLTextAreaElement>('campaignHtml');
  if (state.builderView === 'html' && document.activeElement !== source) source.value = html;
}

export function setPreviewDevice(device: string): void {
  markDevice(device === 'mobile' ? 'mobile' : 'desktop');
  if (state.builderView !== 'preview') setBuilderView('preview');
}

/** As wide as on a desk or on a phone. */
export function markDevice(device: 'desktop' | 'mobile'): void {
  state.previewDevice = device;
  part('emailPreviewShell').dataset.device = device;
  for (const key of document.querySelectorAll<HTMLElement>('[data-preview-device]')) {
    key.ariaPressed = String(key.dataset.previewDevice === device);
  }
}
