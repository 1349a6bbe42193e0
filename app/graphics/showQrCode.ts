import { empty } from './endless.ts';
import { qrCode } from './qrCode.ts';

/** Without so many light modules around it a code isn't found. */
const MARGIN = 4;

/** Fills an element with the code that leads to an address; without one it stays empty. */
export function showQrCode(element: HTMLElement, address: string) {
  empty(element);
  const rows = address ? qrCode(inFull(address)) : [];
  if (!rows.length) return;
  const side = rows.length + 2 * MARGIN;
  const dark = rows.flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : '')));
  element.innerHTML = `<svg viewBox="-${MARGIN} -${MARGIN} ${side} ${side}"><path d="${dark.join('')}"/></svg>`;
}

/** Telephones open only what begins like a web address. */
function inFull(address: string): string {
  return /^[\p{L}\d-]+(\.[\p{L}\d-]+)+([/?#]\S*)?$/u.test(address) ? `https://${address}` : address;
}
