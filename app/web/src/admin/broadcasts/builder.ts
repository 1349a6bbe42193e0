/*
 * Sets the e-mail builder going and turns clicks, typing and keys into changes of the e-mail. What
 * is edited lives in the shared `state`; the handlers for block properties and for the source
 * change it first and then call renderBlocks. startBuilder is meant to run once per page, since
 * another run would put the default blocks back and bind each listener again.
 */
import type { Click } from '../desk/clicks.ts';
import { part } from '../desk/page.ts';
import { updateSignalChain } from '../desk/signalChain.ts';
import { state } from '../desk/state.ts';
import { moveByKeys } from '../desk/tabKeys.ts';
import { field, website } from './campaignForm.ts';
import { addBlock, chooseBlock, moveBlock, renderBlocks, returnToBlocks } from './canvas.ts';
import { defaultBlocks } from './emailBlocks.ts';
import { changeBlock } from './inspector.ts';
import { markKept, written } from './kept.ts';
import { loadLocalDraft, saveLocalDraft } from './localDraft.ts';
import { markDevice, setBuilderView, setPreviewDevice, updatePreview } from './stage.ts';

/**
 * Works only for an element inside one with `data-block-id`; elsewhere closest() gives null and
 * this throws.
 */
const blockAround = (element: HTMLElement) => element.closest<HTMLElement>('[data-block-id]')!.dataset.blockId!;

export const BUILDER_CLICKS: Click[] = [
  ['data-add-block', ({ dataset }) => addBlock(dataset.addBlock!)],
  ['data-block-action', (key) => moveBlock(blockAround(key), key.dataset.blockAction!)],
  ['data-block-id', ({ dataset }) => chooseBlock(dataset.blockId!)],
  ['data-reset-source', returnToBlocks],
  ['data-builder-view', ({ dataset }) => setBuilderView(dataset.builderView!)],
  ['data-preview-device', ({ dataset }) => setPreviewDevice(dataset.previewDevice!)],
];

/** The first e-mail on the canvas. */
export function startBuilder(): void {
  state.blocks = defaultBlocks(website());
  // Relies on defaultBlocks giving at least one block, as an empty list would throw here.
  state.selectedBlockId = state.blocks[0]!.id;
  markKept({ blocks: written().blocks });
  bindBuilder();
  renderBlocks();
  setBuilderView('build');
  markDevice('desktop');
}

function bindBuilder(): void {
  part('blockProperties').addEventListener('input', ({ target }) => {
    changeBlock(target as HTMLInputElement);
    renderBlocks();
  });
  part('campaignHtml').addEventListener('input', ({ target }) => {
    state.customHtml = (target as HTMLTextAreaElement).value;
    // HTML changed by hand is no longer the template it may have come from, so the tie to that
    // template is cut.
    state.activeTemplateId = undefined;
    renderBlocks();
  });
  // A key that is held counts once.
  part('emailCanvas').addEventListener('keydown', (event) => event.repeat && event.preventDefault());
  // The subject also refreshes the signal chain, whereas the preheader below touches only the
  // preview.
  field('subject').addEventListener('input', () => {
    updatePreview();
    updateSignalChain();
  });
  field('preheader').addEventListener('input', updatePreview);
  for (const tab of document.querySelectorAll<HTMLElement>('[data-builder-view]')) {
    tab.addEventListener('keydown', (event) => moveByKeys(event, (next) => setBuilderView(next.dataset.builderView!)));
  }
  part('saveDraft').addEventListener('click', saveLocalDraft);
  part('loadDraft').addEventListener('click', loadLocalDraft);
}
