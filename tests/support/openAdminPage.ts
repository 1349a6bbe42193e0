import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { openSecondConnection } from '../../app/src/database/openSecondConnection.ts';
import { signInAdmin, WITH_ADMIN } from './accounts.ts';
import { launchBrowser } from './launchBrowser.ts';
import { startTestServer, type TestServer } from './startTestServer.ts';

export interface AdminDesk {
  server: TestServer;
  browser: Browser;
  /** Headers that sign the administrator in. */
  headers: { Cookie: string };
  /** The administrators' page in a browser of its own, with one of its views, also by way of another port. */
  open(view?: string, url?: string): Promise<Page>;
  /** Puts a message of the website's contact page into the inbox, as old as the database is told. */
  writeContact(message: { name: string; email?: string; message?: string; age?: string }): void;
  stop(): Promise<void>;
}

export async function startAdminDesk(): Promise<AdminDesk> {
  const server = await startTestServer({ env: WITH_ADMIN });
  const headers = await signInAdmin(server.url);
  const browser = await launchBrowser();
  const db = openSecondConnection(join(server.folder, 'dist/app/database.sqlite'));
  const contact = db.prepare(
    "INSERT INTO contacts (name, email, message, created_at) VALUES (?, ?, ?, datetime('now', ?))",
  );
  return {
    server,
    browser,
    headers,
    async open(view = 'mail', url = server.url) {
      // Without motion: a press while the page still scrolls reaches something else.
      const context = await browser.newContext({ locale: 'en-GB', reducedMotion: 'reduce' });
      const [name, value] = headers.Cookie.split('=') as [string, string];
      await context.addCookies([{ name, value, url: server.url }]);
      const page = await context.newPage();
      await page.goto(`${url}/admin#${view}`);
      return page;
    },
    writeContact({ name, email = 'ann@example.com', message = 'Does it key?', age = '-1 minute' }) {
      contact.run(name, email, message, age);
    },
    async stop() {
      db.close();
      await browser.close();
      await server.stop();
    },
  };
}
