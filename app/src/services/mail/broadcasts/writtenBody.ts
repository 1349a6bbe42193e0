import { stripHtml } from '../../../../shared/htmlText.ts';
import { LONGEST_HTML, LONGEST_TEXT } from '../../../repositories/mail/MessageRepository.ts';
import { asText } from '../../../utils/looseValues.ts';
import type { Entry } from '../entries.ts';

/** Both forms of a mail as an administrator wrote it; the text is made from the HTML when it is missing. */
export function writtenBody(entry: Entry): { html: string; text: string } {
  const html = (asText(entry.html) || asText(entry.htmlBody)).trim().slice(0, LONGEST_HTML);
  const text = asText(entry.text) || asText(entry.textBody) || stripHtml(html);
  return { html, text: text.slice(0, LONGEST_TEXT) };
}
