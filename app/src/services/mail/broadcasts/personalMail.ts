import { escapeHtml } from '../../../../shared/htmlText.ts';
import type { CampaignRow, QueuedRecipient } from '../../../repositories/mail/CampaignRepository.ts';
import type { SenderRow } from '../../../repositories/mail/SenderRepository.ts';
import { addressesOf } from '../sentMail.ts';

const PLACEHOLDER = /\{\{\s*(name|email|unsubscribe_url)\s*\}\}/gi;
const FOOTER = 'padding: 24px 12px; text-align: center; font: 400 12px/1.6 Arial, sans-serif; color: #6b7686';

/** A broadcast as one reader gets it, with a link of his own to leave by. */
export function personalMail(campaign: CampaignRow, sender: SenderRow, recipient: QueuedRecipient, website: string) {
  const unsubscribeUrl = `${website}/mail/unsubscribe?token=${encodeURIComponent(recipient.unsubscribe_token)}`;
  const fill = (text: string, isHtml = false) => renderTemplateValue(text, recipient, unsubscribeUrl, isHtml);
  return {
    ...addressesOf(sender),
    to: { name: recipient.name ?? '', address: recipient.email },
    subject: campaign.subject,
    text: fill(campaign.text_body),
    html: fill(ensureUnsubscribeLink(campaign.html_body, unsubscribeUrl), true),
    // mail programs make a key of it
    headers: {
      'List-Unsubscribe': `<${unsubscribeUrl}>`,
      'List-Unsubscribe-Post': 'List-Unsubscribe=One-Click',
    },
  };
}

export type PersonalMail = ReturnType<typeof personalMail>;

/** Fills in what a text, or HTML, says of its reader. */
function renderTemplateValue(
  text: string,
  { name, email }: Pick<QueuedRecipient, 'name' | 'email'>,
  unsubscribeUrl: string,
  isHtml: boolean,
): string {
  const written = isHtml ? escapeHtml : (value: string) => value;
  const values = {
    name: written(name || email.split('@')[0]!),
    email: written(email),
    unsubscribe_url: unsubscribeUrl,
  };
  return text.replace(PLACEHOLDER, (_placeholder, key: string) => values[key.toLowerCase() as keyof typeof values]);
}

/** Every mail can be left, also one whose author hasn't thought of it. What readers are called says nothing of that. */
function ensureUnsubscribeLink(html: string, unsubscribeUrl: string): string {
  if (/unsubscribe_url/i.test(html)) return html;
  const link = `<a href="${escapeHtml(unsubscribeUrl)}" style="color: inherit; text-decoration: underline">Unsubscribe</a>`;
  return `${html}\n<div style="${FOOTER}">${link}</div>`;
}
