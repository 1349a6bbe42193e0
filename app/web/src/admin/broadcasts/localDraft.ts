/*
 * Stores the broadcast under one key in the browser and puts it back into the form and the shared
 * state. As there is room for one draft, the time of the draft last saved or loaded here tells
 * whether the stored one comes from elsewhere, such as another tab. Saving and loading both end
 * with the content marked as kept, so that replacing it later needs no question.
 */
import { readKept, writeKept } from '../../../../pages/shared/kept.ts';
import { formatDate } from '../desk/dates.ts';
import { state } from '../desk/state.ts';
import { showToast } from '../desk/toast.ts';
import { updateManualRecipients } from './audiences.ts';
import { CAMPAIGN_FIELDS, field, website } from './campaignForm.ts';
import { renderBlocks } from './canvas.ts';
import { defaultBlocks, type EmailBlock } from './emailBlocks.ts';
import { markKept, mayReplace } from './kept.ts';
import { setBuilderView } from './stage.ts';

const DRAFT_KEY = 'torva-admin-mail-draft-v1';

type BroadcastDraft = Record<(typeof CAMPAIGN_FIELDS)[number], string> & {
  blocks: EmailBlock[];
  customHtml: string | null;
  activeTemplateId: number | null;
  savedAt: string;
};

/** The draft that was saved or loaded last on this page, by its time. */
let own: string | undefined;

/** Keeps the broadcast in this browser, in the place of the one before. */
export function saveLocalDraft(): void {
  // After the page is opened anew nothing is known as its own, so a dated draft that is already
  // there is replaced only after a question. One without a time is replaced without asking.
  const before = readDraft()?.savedAt;
  if (before && before !== own && !confirm(`Replace the draft from ${formatDate(before)}?`)) return;
  const written = Object.fromEntries(CAMPAIGN_FIELDS.map((name) => [name, field(name).value]));
  // Null stands for what is undefined in state, and loading turns it back.
  const draft = {
    ...(written as Record<(typeof CAMPAIGN_FIELDS)[number], string>),
    blocks: state.blocks,
    customHtml: state.customHtml ?? null,
    activeTemplateId: state.activeTemplateId ?? null,
    savedAt: new Date().toISOString(),
  } satisfies BroadcastDraft;
  try {
    // The order matters: should writing throw, the time and the kept mark stay as they were, and
    // the text still counts as unsaved.
    writeKept(DRAFT_KEY, draft);
    own = draft.savedAt;
    markKept();
    showToast('Draft saved in this browser.');
  } catch {
    showToast('The browser could not save this draft.', 'error');
  }
}

export function loadLocalDraft(): void {
  const draft = readDraft();
  if (!draft) return void showToast('No local draft is saved in this browser.', 'error');
  if (!mayReplace()) return;
  own = draft.savedAt;
  for (const name of CAMPAIGN_FIELDS) fill(name, draft[name]);
  state.blocks = Array.isArray(draft.blocks) ? draft.blocks : defaultBlocks(website());
  state.selectedBlockId = state.blocks[0]?.id;
  state.customHtml = draft.customHtml ?? undefined;
  state.activeTemplateId = draft.activeTemplateId ?? undefined;
  // Reads the form and the state, so it has to come after both are filled.
  markKept();
  updateManualRecipients();
  renderBlocks();
  setBuilderView('build');
  showToast(draft.savedAt ? `Draft restored from ${formatDate(draft.savedAt)}.` : 'Draft restored.');
}

/**
 * Partial, because the stored draft may lack parts; loading has a fallback for each.
 */
const readDraft = () => readKept<Partial<BroadcastDraft>>(DRAFT_KEY);

/** An audience stays chosen where the draft has none; a sender that is gone has to be chosen anew. */
function fill(name: (typeof CAMPAIGN_FIELDS)[number], value = ''): void {
  const control = field<HTMLInputElement | HTMLSelectElement>(name);
  const before = control.value;
  // A select that gets a value none of its options has ends up with nothing selected and reads as
  // ''. The audience then returns to its earlier choice, while the sender is set to '' again,
  // which picks an option with an empty value if there is one.
  control.value = value;
  if (name === 'audience' && !control.value) control.value = before;
  if (name === 'accountId' && !control.value) control.value = '';
}
