/*
 * Times graphics updates on their way to a render page while three jobs of the mail desk run one
 * after the other, and compares each with a span in which nobody uses it. A child process plays
 * the mail provider, so its work doesn't hold up the process that keeps the clock. `longestWait`
 * takes any promise as its span, so a plain timer gives the baseline and a job gives the
 * measurement.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Socket } from 'socket.io-client';
import { ask, connectPage, postJson, registerAccount, signInAdmin, WITH_ADMIN } from '../tests/support/accounts.ts';
import { databaseOf } from '../tests/support/databaseOf.ts';
import { senderAt } from '../tests/support/devices/mailServer.ts';
import { startTestServer, type TestServer } from '../tests/support/startTestServer.ts';
import { COMMAND, seatAudience } from './relay.ts';
import type { Row } from './report.ts';

const MESSAGES = 10_000;
const LARGE_MAILS = 100;
const READERS = 1000;
const PAUSE_MS = 5;
const TARGET_MS = 50;

export const name = 'The longest that a graphics update takes to a render page while administrators use the mail desk';

export async function run(): Promise<Row[]> {
  const server = await startTestServer({ env: WITH_ADMIN });
  const provider = fork(join(import.meta.dirname, 'support/mailProvider.ts'), [String(LARGE_MAILS), '4000000']);
  // The provider's first message carries the mailbox that is added as an account below.
  const [mailbox] = await once(provider, 'message');
  fillInbox(server);
  const admin = await signInAdmin(server.url);
  // Method and route share one string: `POST sync` becomes `POST /api/admin/mail/sync`, as only
  // the first space is replaced.
  const desk = (route: string, body?: object) =>
    ask(server.url, route.replace(' ', ' /api/admin/mail/'), admin, body).then(([status, answer]) => {
      // Without this, a job that was refused at once would pass as one that disturbs nobody.
      if (status >= 400) throw new Error(`${route}: ${answer.error}`);
    });
  await desk('POST accounts', senderAt(mailbox));

  const { headers, render_token: renderToken } = await registerAccount(server.url, 'operator@example.com');
  const audience = await seatAudience(server.url, renderToken);
  const page = await connectPage(server.url, { renderToken });
  const update = () => postJson(`${server.url}/api/update`, COMMAND, { ...headers });
  // About 29,000 characters for each reader, with a placeholder at the top.
  const html = `<p>Hi {{name}}</p>${'<p>Every plate now follows the name that stands on it.</p>'.repeat(500)}`;
  const recipients = Array.from({ length: READERS }, (_, index) => `reader${index}@example.com`);
  // Functions, so that a job starts only when its own turn in the loop comes.
  const works: [string, () => Promise<void>][] = [
    [`an inbox of ${MESSAGES} messages is opened`, () => desk('GET inbox')],
    [`${LARGE_MAILS} mails of 4 MB are fetched`, () => desk('POST sync')],
    [
      `a broadcast goes to ${READERS} readers`,
      () => desk('POST campaigns/send', { subject: 'News', html, recipients }),
    ],
  ];
  try {
    // The result is dropped, so that the first updates don't count in the baseline.
    await longestWait(page, update, setTimeout(2000));
    const quiet = await longestWait(page, update, setTimeout(5000));
    const report: Row[] = [];
    for (const [what, work] of works) {
      const wait = await longestWait(page, update, work());
      const baseline = `${quiet.toFixed(1)} ms (nobody uses it)`;
      report.push({
        what,
        measured: `${wait.toFixed(1)} ms`,
        baseline,
        target: `under ${TARGET_MS} ms`,
        reached: wait < TARGET_MS,
      });
    }
    return report;
  } finally {
    page.close();
    audience.kill();
    provider.kill();
    await server.stop();
  }
}

function fillInbox(server: TestServer): void {
  const db = databaseOf(server);
  // Written straight into the database, in a single statement that counts from 1 to 10,000. Each
  // message is 4000 characters long, as `hex` makes two of every random byte.
  db.exec(`WITH RECURSIVE numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${MESSAGES})
    INSERT INTO contacts (name, email, message)
    SELECT 'Reader ' || n, 'reader' || n || '@example.com', hex(randomblob(2000)) FROM numbers`);
  db.close();
}

/** Sends one update after the other, as an operator does, until the work is done. */
export async function longestWait(
  page: Socket,
  update: () => Promise<Response>,
  work: Promise<unknown>,
): Promise<number> {
  let isDone = false;
  // `finally` sets the flag on failure too, or the loop would go on forever after a failed job.
  const done = work.finally(() => {
    isDone = true;
  });
  let longest = 0;
  // The flag is looked at only between updates: one that began during the work counts in full,
  // even if the work ends meanwhile. At least one is sent, since the flag can't turn before the
  // first await.
  while (!isDone) {
    // The listener has to be there before the update is sent, or its arrival could be missed.
    const arrived = new Promise((resolve) => page.once('update', resolve));
    const start = performance.now();
    const answered = update();
    await arrived;
    longest = Math.max(longest, performance.now() - start);
    await (await answered).arrayBuffer();
    await setTimeout(PAUSE_MS);
  }
  // The loop has ended already. This passes on the error of a failed job, which the flag alone
  // would hide.
  await done;
  return longest;
}
