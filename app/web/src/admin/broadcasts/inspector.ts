import { part, setText } from '../desk/page.ts';
import { state } from '../desk/state.ts';
import { safeUrl } from '../desk/texts.ts';
import { BLOCK_FIELDS, type EmailBlock } from './emailBlocks.ts';

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const controls = () => part('blockProperties').querySelectorAll<Control>('[name]');

const selectedBlock = () => state.blocks.find(({ id }) => id === state.selectedBlockId);

/** The e-mail would have a dead button, or no picture. */
export const leadsNowhere = ({ url = '' }: EmailBlock) => url.trim() !== '' && !safeUrl(url, '');

/** Offers what can be changed in the selected block. */
export function renderInspector(): void {
  const block = state.customHtml === undefined ? selectedBlock() : undefined;
  setText('blockKind', block?.type ?? 'None');
  part('noBlock').hidden = block !== undefined;
  for (const control of controls()) offer(control, block);
  setText('blockPadding', `${Number(block?.padding) || 0} px`);
  const isLost = block !== undefined && leadsNowhere(block);
  part<HTMLInputElement>('blockUrl').setCustomValidity(isLost ? 'Write the whole web address, with https://.' : '');
}

export const writeInBlock = () => [...controls()].find(({ disabled }) => !disabled)?.focus();

function offer(control: Control, block: EmailBlock | undefined): void {
  const name = control.name as keyof EmailBlock;
  const isOffered = block !== undefined && (BLOCK_FIELDS[block.type] ?? BLOCK_FIELDS.text!).some((own) => own === name);
  control.closest<HTMLElement>('.f')!.hidden = !isOffered;
  // Off, it doesn't keep the broadcast from being sent.
  control.disabled = !isOffered;
  const value = String(block?.[name] ?? (control.type === 'range' ? 0 : ''));
  if (control.value !== value) control.value = value;
}

/** Puts into the selected block what was typed or chosen. */
export function changeBlock(control: Control): void {
  const block = selectedBlock();
  const value = control.type === 'range' ? Number(control.value) : control.value;
  if (block) Object.assign(block, { [control.name]: value });
}
