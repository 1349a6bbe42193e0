import type { Page } from 'playwright-core';
import { type Answer, ask, signInAdmin, WITH_ADMIN } from './accounts.ts';
import { databaseOf } from './databaseOf.ts';
import { type MailServerStandIn, startMailServer } from './devices/mailServer.ts';
import { launchBrowser } from './launchBrowser.ts';
import { openSignedIn } from './openSignedIn.ts';
import { startTestServer, type TestServer } from './startTestServer.ts';

export interface AdminDesk {
  server: TestServer;
  /** For its senders, and for what they send. */
  provider: MailServerStandIn;
  /** Headers that sign the administrator in. */
  headers: { Cookie: string };
  /** Asks the mail desk for "GET inbox" and the like. */
  ask(route: string, body?: object): Promise<Answer>;
  /** The administrators' page in a browser of its own, with one of its views, also by way of another port. */
  open(view?: string, url?: string): Promise<Page>;
  /** Puts a message of the website's contact page into the inbox, as old as the database is told. */
  writeContact(message: { name: string; email?: string; message?: string; age?: string }): void;
  stop(): Promise<void>;
}

export async function startAdminDesk(): Promise<AdminDesk> {
  const server = await startTestServer({ env: WITH_ADMIN });
  const provider = await startMailServer();
  const headers = await signInAdmin(server.url);
  const browser = await launchBrowser();
  const db = databaseOf(server);
  const contact = db.prepare(
    "INSERT INTO contacts (name, email, message, created_at) VALUES (?, ?, ?, datetime('now', ?))",
  );
  return {
    server,
    provider,
    headers,
    ask: (route, body) => ask(server.url, route.replace(' ', ' /api/admin/mail/'), headers, body),
    // Without motion: a press while the page still scrolls reaches something else.
    open: (view = 'mail', url = server.url) =>
      openSignedIn(browser, `${url}/admin#${view}`, headers, { locale: 'en-GB', reducedMotion: 'reduce' }),
    writeContact({ name, email = 'ann@example.com', message = 'Does it key?', age = '-1 minute' }) {
      contact.run(name, email, message, age);
    },
    async stop() {
      db.close();
      provider.close();
      await browser.close();
      await server.stop();
    },
  };
}

export const key = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/** What it said stays there when it has gone. */
export const toast = (page: Page, words: string | RegExp) =>
  page.locator('#adminToast').getByText(words).waitFor({ state: 'attached' });
