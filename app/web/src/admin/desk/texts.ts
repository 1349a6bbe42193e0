import { escapeHtml } from '../../../../shared/htmlText.ts';

export { escapeHtml };

/** A text as it stands in an attribute of an e-mail; some mail programs take a backtick for a quote. */
export const escapeAttribute = (text: string | null | undefined) => escapeHtml(text).replaceAll('`', '&#96;');

/** Nothing but an address that a reader may be led to. */
export function safeUrl(value: string | null | undefined, fallback = '#'): string {
  const address = (value ?? '').trim();
  return /^(https?:|mailto:|tel:|#)/i.test(address) ? address : fallback;
}
