import { state } from '../desk/state.ts';
import { field } from './campaignForm.ts';

/** What somebody writes into a broadcast, part by part. */
interface Written {
  name: string;
  subject: string;
  preheader: string;
  recipients: string;
  blocks: string;
  source: string;
}

export const written = (): Written => ({
  name: field('name').value,
  subject: field('subject').value,
  preheader: field('preheader').value,
  recipients: field('recipients').value,
  blocks: JSON.stringify(state.blocks),
  source: state.customHtml ?? '',
});

/** What is no loss: it stands in the draft or in a template, or has been sent. */
let kept: Partial<Written> = {};

export function markKept(parts: Partial<Written> = written()): void {
  kept = { ...kept, ...parts };
}

export function isKept(parts = Object.keys(written()) as (keyof Written)[]): boolean {
  const now = written();
  return parts.every((part) => !now[part].trim() || now[part] === kept[part]);
}

/** Whether something else may take the place of what is written. */
export const mayReplace = (parts?: (keyof Written)[]) =>
  isKept(parts) || confirm('Replace what you have written in this broadcast?');
