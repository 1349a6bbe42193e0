import { escapeHtml, stripHtml } from '../../../../shared/htmlText.ts';
import { state } from '../desk/state.ts';
import { blockToHtml, LAYOUT } from './blockHtml.ts';
import { field } from './campaignForm.ts';

/** The e-mail as it is sent: the source that somebody wrote, or else the blocks. */
export const getCampaignHtml = () => state.customHtml ?? generateEmailHtml();

/** The e-mail that the blocks make. */
export function generateEmailHtml(): string {
  const rows = state.blocks.map(blockToHtml).filter(Boolean).join('\n');
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<meta name="color-scheme" content="light only">
<title>${escapeHtml(field('subject').value || 'Torva')}</title>
</head>
<body style="margin:0;padding:0;background:#eef2f7">
<div style="display:none;max-height:0;overflow:hidden;opacity:0;color:transparent">${escapeHtml(field('preheader').value.trim())}</div>
<table ${LAYOUT} width="100%" border="0" style="width:100%;background:#eef2f7"><tr><td align="center" style="padding:24px 12px">
<table ${LAYOUT} width="600" border="0" style="width:100%;max-width:600px;background:#ffffff;border-collapse:collapse">
${rows}
</table>
</td></tr></table>
</body>
</html>`;
}

/** The same e-mail for who reads text only: with the addresses of its links, and what its pictures show. */
export function textPartOf(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const link of body.querySelectorAll('a[href]')) {
    const address = link.getAttribute('href')!;
    if (address !== '#' && address !== link.textContent) link.append(` (${address})`);
  }
  for (const picture of body.querySelectorAll('img')) picture.replaceWith(picture.alt);
  return stripHtml(body.innerHTML);
}
