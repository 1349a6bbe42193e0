import { part } from '../desk/page.ts';
import { updateSignalChain } from '../desk/signalChain.ts';
import { state } from '../desk/state.ts';
import { markTab } from '../desk/tabKeys.ts';
import { getCampaignHtml } from './emailHtml.ts';

const VIEWS = ['build', 'html', 'preview'] as const;
type BuilderView = (typeof VIEWS)[number];

/** Typing goes on without a new picture for each letter. */
const REST_MS = 150;
const PAINTING_MS = 100;
/** Pictures may come later than the rest. */
const LONGEST_LOADING_MS = 1000;

let drawing: ReturnType<typeof setTimeout> | undefined;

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
  clearTimeout(drawing);
  drawing = setTimeout(drawPreview, REST_MS);
  const source = part<HTMLTextAreaElement>('campaignHtml');
  if (state.builderView === 'html' && document.activeElement !== source) source.value = getCampaignHtml();
}

/** A frame is white while it loads, so each e-mail gets a new one, behind the one that is shown. */
function drawPreview(): void {
  const shown = part<HTMLIFrameElement>('emailPreviewFrame');
  if (shown.offsetWidth === 0) return;
  const next = shown.cloneNode() as HTMLIFrameElement;
  const uncover = () => {
    while (next.nextSibling) next.nextSibling.remove();
  };
  next.srcdoc = getCampaignHtml();
  next.addEventListener('load', () => setTimeout(uncover, PAINTING_MS));
  setTimeout(uncover, LONGEST_LOADING_MS);
  shown.removeAttribute('id');
  shown.before(next);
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
