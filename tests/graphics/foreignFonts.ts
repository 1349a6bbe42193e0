import type { Page } from 'playwright-core';

/** The fonts of this computer that a graphic's first text is set in, in place of those that it brings. */
export async function foreignFonts(page: Page, graphic = 'ografComponent'): Promise<string[]> {
  const devtools = await page.context().newCDPSession(page);
  await Promise.all([devtools.send('DOM.enable'), devtools.send('CSS.enable')]);
  await devtools.send('DOM.getDocument');
  const expression = `${graphic}.shadowRoot.querySelector('.text span, p')`;
  const { result } = await devtools.send('Runtime.evaluate', { expression });
  const { nodeId } = await devtools.send('DOM.requestNode', { objectId: result.objectId! });
  const { fonts } = await devtools.send('CSS.getPlatformFontsForNode', { nodeId });
  await devtools.detach();
  return fonts.filter(({ isCustomFont }) => !isCustomFont).map(({ familyName }) => familyName);
}
