/*
 * Turns the server's answers into records with fixed names, so that the rest of the desk needn't
 * know the several spellings a key may have. Texts that are missing get a fallback or stay empty,
 * whereas counts that are missing stay undefined.
 */
import { firstPresent, type Loose, textOf } from '../desk/reading.ts';

export interface DeskAudience {
  id: string;
  label: string;
  /** Not known of a list that the administrator writes. */
  count?: number | undefined;
}

export interface DeskTemplate {
  id: number;
  name: string;
  subject: string;
  html: string;
  text: string;
  updatedAt: string;
}

export interface DeskCampaign {
  id: number;
  name: string;
  subject: string;
  status: string;
  audience: string;
  sentCount?: number | undefined;
  failedCount?: number | undefined;
  waitingCount?: number | undefined;
  /** Who hasn't got it, and why, in the server's words. */
  unreached: string;
  createdAt: string;
}

const spaced = (key: string) => key.replaceAll('_', ' ');

/**
 * A bare string serves as id and label: 'early_access' gets the label 'early access'. For an
 * object, the key stands in where it brings no id or label of its own, so { count: 12 } under
 * 'early_access' gets the same two.
 */
export function normalizeAudience(entry: string | Loose, key = ''): DeskAudience {
  if (typeof entry === 'string') return { id: entry, label: spaced(entry) };
  return {
    id: textOf(entry, 'id', 'value', 'key') || key,
    label: textOf(entry, 'label', 'name', 'title') || spaced(key),
    count: countIn(entry, 'count', 'recipientCount', 'recipient_count'),
  };
}

export const normalizeTemplate = (entry: Loose): DeskTemplate => ({
  id: entry.id as number,
  name: textOf(entry, 'name', 'title') || 'Untitled template',
  subject: textOf(entry, 'subject'),
  html: textOf(entry, 'html', 'html_body', 'bodyHtml', 'body_html'),
  text: textOf(entry, 'text', 'text_body', 'bodyText', 'body_text'),
  updatedAt: textOf(entry, 'updatedAt', 'updated_at', 'createdAt', 'created_at'),
});

/**
 * A missing status becomes 'sent', so such a broadcast isn't polled as one on its way. The field
 * createdAt also takes the time of completion or of sending, and sentCount also accepts a
 * recipient count or a total.
 */
export const normalizeCampaign = (entry: Loose): DeskCampaign => ({
  id: entry.id as number,
  name: textOf(entry, 'name', 'subject') || 'Broadcast',
  subject: textOf(entry, 'subject'),
  status: textOf(entry, 'status') || 'sent',
  audience: textOf(entry, 'audienceLabel', 'audience_label', 'audience', 'audience_key') || '—',
  sentCount: countIn(entry, 'sentCount', 'sent_count', 'recipientCount', 'recipient_count', 'total'),
  failedCount: countIn(entry, 'failedCount', 'failed_count'),
  waitingCount: countIn(entry, 'waitingCount'),
  unreached: textOf(entry, 'unreached'),
  createdAt: textOf(entry, 'completedAt', 'completed_at', 'sentAt', 'sent_at', 'createdAt', 'created_at'),
});

/**
 * Takes the broadcast whether it lies under "campaign" or is the answer itself.
 */
export const campaignIn = (answer: Loose) => normalizeCampaign((answer.campaign ?? answer) as Loose);

/**
 * The cast checks and converts nothing. Undefined means unknown and has to stay apart from 0, as
 * the history and the report word the two differently.
 */
const countIn = (entry: Loose, ...names: string[]) => firstPresent(entry, ...names) as number | undefined;
