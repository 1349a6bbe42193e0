import { connectPage } from '../../tests/support/accounts.ts';

/** Connects as many render pages as asked for, and listens until it is ended. */
const [url, renderToken, pages] = process.argv.slice(2) as [string, string, string];
const connected = await Promise.all(Array.from({ length: Number(pages) }, () => connectPage(url, { renderToken })));
for (const page of connected) page.on('update', () => {});
process.on('disconnect', () => process.exit());
process.send?.('seated');
