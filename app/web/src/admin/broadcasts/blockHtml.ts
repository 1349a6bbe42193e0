/*
 * Turns a block of the builder into HTML in two ways: blockToHtml gives a table row for the
 * e-mail, and blockPreview gives a div for the canvas. Both take colours and alignment from lookOf
 * and share the helpers for writing, buttons and pictures. Those helpers escape what was typed and
 * pass addresses through safeUrl, so new markup should be built from them.
 */
import { escapeAttribute, escapeHtml, safeUrl } from '../desk/texts.ts';
import type { EmailBlock } from './emailBlocks.ts';

// Mail programs know tables, and styles that stand in the markup; little else looks the same in all of them.
export const LAYOUT = 'role="presentation" cellspacing="0" cellpadding="0"';
/**
 * Without this, a cell that holds only a &nbsp; is at least as high as a line of text, which would
 * stretch dividers and low spacers.
 */
const SMALLEST_LINE = 'font-size:1px;line-height:1px';
const UNSUBSCRIBE =
  '<p style="margin:18px 0 0;color:#6f7d91;font:400 11px/1.6 Arial,sans-serif">' +
  '<a href="{{unsubscribe_url}}" style="color:#93a0b4;text-decoration:underline">Unsubscribe</a> from broadcast email.</p>';

/** A block's row in the e-mail. */
export function blockToHtml(block: EmailBlock): string {
  const { color, background, align } = lookOf(block);
  // Held between 0 and 72: a padding of 80 gives 72, and -5 gives 0.
  const padding = Math.min(72, Math.max(0, pixels(block)));
  const cell = (inside: string) => {
    // Broken where it must be: a long word would widen the whole e-mail on a phone.
    const style = `padding:${padding}px;background:${background};color:${color};text-align:${align};word-break:break-word`;
    // The background stands in the style and in `bgcolor` too, for mail programs that heed only
    // one of them.
    return `<tr><td align="${align}" style="${style}" bgcolor="${background}">${inside}</td></tr>`;
  };
  switch (block.type) {
    case 'image':
      // Without a usable address there is no row at all, so no empty padded strip is left in the
      // e-mail.
      if (!safeUrl(block.url, '')) return '';
      return `<tr><td style="padding:${padding}px;background:${background}" bgcolor="${background}">${pictureOf(block)}</td></tr>`;
    case 'divider':
      return cell(
        `<table ${LAYOUT} width="100%"><tr><td style="border-top:1px solid ${color};${SMALLEST_LINE}">&nbsp;</td></tr></table>`,
      );
    case 'spacer': {
      // The padding serves as the height, at least 12 pixels. It has been limited already, so 0
      // gives 12 and 80 gives 72.
      const height = Math.max(12, padding);
      const style = `height:${height}px;background:${background};${SMALLEST_LINE}`;
      return `<tr><td height="${height}" style="${style}" bgcolor="${background}">&nbsp;</td></tr>`;
    }
    case 'button':
      // The label is replaced in a copy, so the block itself keeps its empty label.
      return cell(buttonOf({ ...block, label: block.label || 'Learn more' }, color));
    case 'footer':
      // The unsubscribe link doesn't depend on the block's fields, so a footer has it even when
      // all its texts are empty. Its placeholder leaves here unfilled.
      return cell(writingOf(block) + UNSUBSCRIBE);
    default:
      // Besides hero and text, a type that isn't known here ends up here as well and still shows
      // its writing.
      return cell(writingOf(block));
  }
}

/** A block as the canvas shows it, also when the e-mail leaves it out. */
export function blockPreview(block: EmailBlock): string {
  const { color, background, align } = lookOf(block);
  // Not limited as in the e-mail: 80 is shown as 80.
  const padding = pixels(block);
  const strip = (style: string, inside = '') => `<div style="background:${background};${style}">${inside}</div>`;
  if (block.type === 'spacer') return strip(`height:${Math.max(20, padding)}px`);
  return strip(`padding:${padding}px;color:${color};text-align:${align}`, insideOf(block, color));
}

function insideOf(block: EmailBlock, color: string): string {
  switch (block.type) {
    case 'image':
      return block.url ? pictureOf(block) : 'Choose an image URL in properties.';
    case 'divider':
      return `<div style="border-top:1px solid ${color}"></div>`;
    case 'button':
      return block.label ? buttonOf(block, color) : '';
    default:
      return writingOf(block);
  }
}

/**
 * Anything that isn't a number, such as 'wide', gives NaN, which `||` turns into 0.
 */
const pixels = ({ padding }: EmailBlock) => Number(padding) || 0;

/**
 * The colours are escaped because they are put into attributes. The alignment needs no escaping,
 * as only three fixed words get through.
 */
const lookOf = ({ color, background, align }: EmailBlock) => ({
  color: escapeAttribute(color || '#111827'),
  background: escapeAttribute(background || '#ffffff'),
  align: ['left', 'center', 'right'].includes(align) ? align : 'left',
});

/** Eyebrow, heading, text and button: whichever there is. Each reads in the direction of its own language. */
function writingOf(block: EmailBlock): string {
  const { color } = lookOf(block);
  const size = block.type === 'hero' ? 38 : 26;
  // The text is escaped before its line breaks become <br>; the other way round, the tags
  // themselves would be escaped and shown.
  const parts = [
    block.eyebrow &&
      `<p dir="auto" style="margin:0 0 16px;color:#57b8ff;font:700 11px/1.3 Arial,sans-serif;letter-spacing:1.6px;text-transform:uppercase">${escapeHtml(block.eyebrow)}</p>`,
    block.heading &&
      `<h1 dir="auto" style="margin:0 0 16px;color:${color};font:700 ${size}px/1.05 Arial,sans-serif;letter-spacing:-0.7px">${escapeHtml(block.heading)}</h1>`,
    block.text &&
      `<p dir="auto" style="margin:0;color:${color};font:400 16px/1.7 Arial,sans-serif;opacity:.88">${escapeHtml(block.text).replace(/\r?\n/g, '<br>')}</p>`,
    block.label && `<p style="margin:24px 0 0">${buttonOf(block, '#03101b')}</p>`,
  ];
  // An empty field leaves its own empty value in the list instead of markup, so it is dropped
  // here; a block without any writing gives ''.
  return parts.filter(Boolean).join('');
}

/**
 * An address that safeUrl refuses becomes '#', so the button keeps its look and its link.
 */
const buttonOf = ({ url, label }: EmailBlock, color: string) =>
  `<a href="${escapeAttribute(safeUrl(url))}" style="display:inline-block;padding:13px 20px;background:#57b8ff;color:${color};font:700 14px Arial,sans-serif;text-decoration:none;border-radius:3px">${escapeHtml(label)}</a>`;

/** Where pictures are off, its description stands there, readable on light and dark. */
const pictureOf = ({ url, alt }: EmailBlock) =>
  `<img src="${escapeAttribute(safeUrl(url, ''))}" width="600" alt="${escapeAttribute(alt)}" style="width:100%;max-width:600px;height:auto;display:block;border:0;color:#6f7d91;font:400 14px/1.5 Arial,sans-serif">`;
