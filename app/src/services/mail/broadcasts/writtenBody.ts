import { stripHtml } from '../../../../shared/htmlText.ts';
import { LONGEST_HTML, LONGEST_TEXT } from '../../../repositories/mail/MessageRepository.ts';
import { refusal } from '../../../utils/errors.ts';
import { asText } from '../../../utils/looseValues.ts';
import type { Entry } from '../entries.ts';

/**
 * Both forms of a mail as an administrator wrote it; the text is made from the HTML when it is missing. What can't be
 * kept whole isn't sent.
 */
export function writtenBody(entry: Entry): { html: string; text: string } {
  const html = (asText(entry.html) || asText(entry.htmlBody)).trim();
  const text = asText(entry.text) || asText(entry.textBody) || stripHtml(html);
  if (html.length > LONGEST_HTML || text.length > LONGEST_TEXT) throw refusal('This e-mail is too long');
  return { html, text };
}
