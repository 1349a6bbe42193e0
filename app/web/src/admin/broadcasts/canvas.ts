import { copyOf, note, part } from '../desk/page.ts';
import { state } from '../desk/state.ts';
import { showToast } from '../desk/toast.ts';
import { blockPreview } from './blockHtml.ts';
import { website } from './campaignForm.ts';
import { type EmailBlock, makeBlock } from './emailBlocks.ts';
import { leadsNowhere, renderInspector, writeInBlock } from './inspector.ts';
import { updatePreview } from './stage.ts';

/** Draws the e-mail's blocks, and what follows from them. */
export function renderBlocks(): void {
  part('emailCanvas').replaceChildren(...canvasContent());
  markSelected();
  renderInspector();
  updatePreview();
}

function canvasContent(): HTMLElement[] {
  if (state.customHtml !== undefined) return [copyOf('sourceNotice')];
  if (state.blocks.length === 0) return [note('Empty canvas.', 'Add a block from the left.')];
  return state.blocks.map(blockCard);
}

function blockCard(block: EmailBlock, at: number): HTMLElement {
  const card = copyOf('blockCard', { kind: block.type });
  card.dataset.blockId = block.id;
  card.querySelector('.pick')!.ariaLabel = `Edit ${block.type} block`;
  card.querySelector('.mini')!.innerHTML = blockPreview(block);
  actionOf(card, 'up')!.disabled = at === 0;
  actionOf(card, 'down')!.disabled = at === state.blocks.length - 1;
  return card;
}

const actionOf = (card: Element, action: string) =>
  card.querySelector<HTMLButtonElement>(`[data-block-action=${action}]`);

function markSelected(): void {
  for (const card of part('emailCanvas').querySelectorAll<HTMLElement>('[data-block-id]')) {
    const isSelected = card.dataset.blockId === state.selectedBlockId;
    card.classList.toggle('on', isSelected);
    card.querySelector('.pick')!.ariaPressed = String(isSelected);
  }
}

const selectedCard = () => part('emailCanvas').querySelector<HTMLElement>('.on');

function selectBlock(id: string): void {
  state.selectedBlockId = id;
  markSelected();
  renderInspector();
}

/** Chosen once more, it is written in. */
export function chooseBlock(id: string): void {
  if (id === state.selectedBlockId) writeInBlock();
  else selectBlock(id);
}

/** Offers the address of a button or picture that would lead nowhere. */
export function showLostBlock(): void {
  const lost = state.customHtml === undefined && state.blocks.find(leadsNowhere);
  if (lost) selectBlock(lost.id);
}

/** A new block comes after the selected one. */
export function addBlock(type: string): void {
  if (state.customHtml !== undefined) return void showToast('Return to Torva blocks before adding a block.', 'error');
  const block = makeBlock(type, website());
  const selectedAt = state.blocks.findIndex(({ id }) => id === state.selectedBlockId);
  state.blocks.splice(selectedAt < 0 ? state.blocks.length : selectedAt + 1, 0, block);
  state.selectedBlockId = block.id;
  renderBlocks();
  showCard(selectedCard()!);
}

/** A picture has its size only when it is there. */
function showCard(card: HTMLElement): void {
  const show = () => card.scrollIntoView({ block: 'nearest' });
  show();
  card.querySelector('img')?.addEventListener('load', show, { once: true });
}

export function moveBlock(id: string, direction: string): void {
  const { blocks } = state;
  const at = blocks.findIndex((block) => block.id === id);
  if (at < 0) return;
  const [block] = blocks.splice(at, 1);
  if (direction === 'delete') state.selectedBlockId = (blocks[at] ?? blocks.at(-1))?.id;
  else blocks.splice(Math.max(0, direction === 'up' ? at - 1 : at + 1), 0, block!);
  renderBlocks();
  focusAgain(direction);
}

/** Whoever works by keys goes on where he was, but not to the key that would delete the next block as well. */
function focusAgain(action: string): void {
  const card = selectedCard();
  const key = card && action !== 'delete' ? actionOf(card, action) : null;
  (key && !key.disabled ? key : card?.querySelector<HTMLElement>('.pick'))?.focus();
}

/** Leaves the written source for the blocks, which are as they were. */
export function returnToBlocks(): void {
  if (!confirm('Replace the custom HTML with the current Torva blocks?')) return;
  state.customHtml = undefined;
  state.activeTemplateId = undefined;
  renderBlocks();
}
