/*
 * Drives the controller in a real browser and judges it by its announcements alone. The helper
 * that opens the page clears the air, imports rows and keeps a growing list of sentences; acts go
 * through a function that returns the sentence following them. Another helper rebuilds the set of
 * rows on air from those sentences, and the tests compare that set with the order the server
 * reports. The desk is shared by the tests, so each one starts by clearing it and closes the pages
 * it opened.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { Page } from 'playwright-core';
import type { Show } from '../../app/shared/show.ts';
import { listenTo } from '../support/screenReader.ts';
import { openSharedDesk, row } from '../support/sharedDesk.ts';

let desk: Awaited<ReturnType<typeof openSharedDesk>>;
before(async () => {
  desk = await openSharedDesk();
});
// The optional call covers a start that failed, when there is no desk to close.
after(() => desk?.close());

const guest = (id: number, more = {}) => {
  const base = { template: 'RU3/RU3.html', placement: '70,70,bottom-left', renderTarget: 1, duration: 0 };
  return { id, ...base, fields: 'f0,f1', f0: `Guest ${id}`, ...more };
};

/** Sits down at a controller with closed eyes. */
async function listen(rows: object[]) {
  await desk.post('clear-all', {});
  await desk.post('playlist/import', { playlist: rows });
  // Replaced by the array that listenTo returns, which is read live: the helpers below see
  // sentences added later.
  let heard: string[] = [];
  const page = await desk.open('/controller', async (opened) => {
    heard = await listenTo(opened);
  });
  /** Waits until so much was said. */
  const said = async (count: number): Promise<string> => {
    // Counts from one, so said(1) is the first sentence. A sentence that was heard already is
    // returned at once.
    while (heard.length < count) await page.waitForTimeout(20);
    return heard[count - 1]!;
  };
  /** Does something, and gives what is said after it. Keys that follow each other sooner than this count once. */
  const hear = async (act: () => Promise<unknown>): Promise<string> => {
    // Taken before the act, so a sentence spoken very quickly is still counted as its answer.
    const next = heard.length + 1;
    await page.evaluate('new Promise((done) => setTimeout(done, 310))');
    await act();
    return said(next);
  };
  // Without this wait the first greeting could be taken for the answer to the first act.
  await said(1);
  return { page, heard, said, hear };
}

/** As voices, switches and a tablet's screen reader press it. */
const click = (page: Page, key: string) =>
  page.getByRole('button', { name: new RegExp(`^${key} `) }).dispatchEvent('click');

/** What is on air for whoever has only heard of it. */
function believe(air: Set<string>, said: string): Set<string> {
  // Works on a copy, so the caller has to keep the returned set.
  const now = new Set(air);
  // The second group is filled for "2 Guest 2 on air on" and undefined for "2 Guest 2 out", which
  // decides between adding and deleting.
  for (const [, id, isOn] of said.matchAll(/(\d+) Guest \d+ (?:(on air) on|out)/g))
    isOn ? now.add(id!) : now.delete(id!);
  return said.includes('Nothing on air') ? new Set() : now;
}

test('who only hears the controller runs ten rows and knows at each moment what is on air', async () => {
  const targets = [1, 1, 2, 'both', 1, 2, 1, 1, 2, 1];
  const { page, heard, hear } = await listen(targets.map((renderTarget, at) => guest(at + 1, { renderTarget })));
  assert.deepEqual(heard, ['1 Guest 1, ready for output 1.']);
  const rows = await page.getByRole('list', { name: 'Rows' }).ariaSnapshot();
  assert.match(rows, /Guest 3 until out output 2\n.*Guest 4 until out both outputs\n/);

  let air = new Set<string>();
  const steps = [
    () => page.keyboard.press('F1'),
    ...targets.slice(1).map((_, at) => () => (at % 2 ? page.keyboard.press('F3') : click(page, 'F3'))),
    () => page.keyboard.press('F2'),
  ];
  // Eleven steps: F1, nine times F3 by click and keyboard in turn, then F2. With the greeting that
  // makes twelve sentences.
  for (const step of steps) {
    air = believe(air, await hear(step));
    const { order } = await desk.get<Show>('show');
    // Both sides are sorted as text, so 10 stands before 2 in both.
    assert.deepEqual([...air].toSorted(), order.toSorted());
  }
  assert.equal(heard.length, 1 + steps.length); // once each
  assert.equal(await hear(() => page.keyboard.press('F4')), 'The air is up to date.');
  await page.context().close();
});

test('a click presses a key of the desk; a tap of the mouse, Enter and Space do not, and clearing takes two', async () => {
  const { page, hear } = await listen([guest(1), guest(2)]);
  const key = page.getByRole('button', { name: /^F1 / });
  // Nothing is asserted for these three presses. Had one put Guest 1 on air, the sentences and the
  // order checked below would differ.
  await key.click();
  await key.focus();
  for (const each of ['Enter', 'Space']) await page.keyboard.press(each);
  assert.equal(await hear(() => row(page, 'Guest 2').click()), '2 Guest 2, ready for output 1.');
  assert.equal(await hear(() => click(page, 'F1')), '2 Guest 2 on air on output 1.');
  assert.equal(await hear(() => click(page, 'F1')), '2 is on air.');
  // Here 1 is the number of rows that go out, not an id: the row on air is 2.
  assert.equal(await hear(() => click(page, 'F12')), 'Press again: 1 goes out.');
  await page.getByRole('button', { name: 'F12 Clear all Press again: 1 goes out' }).waitFor();
  assert.deepEqual((await desk.get<Show>('show')).order, ['2']);
  assert.equal(await hear(() => click(page, 'F12')), '2 Guest 2 out. Nothing on air.');
  await page.context().close();
});

test('a timeline is no flood of words, and what colleagues look at none at all', async () => {
  const inGroup = (id: number) => ({ bucketId: 'g', bucketName: 'Opening', startOffset: id / 4, duration: 1 });
  const { page, heard, said, hear } = await listen(
    Array.from({ length: 12 }, (_, at) => guest(at + 1, inGroup(at + 1))),
  );
  const colleague = await desk.open('/controller');
  await row(colleague, 'Guest 7').click();
  assert.match(await hear(() => row(page, 'Opening').click()), /^Opening, 12 rows on one timeline, ready/);
  const [known, begun] = [heard.length, Date.now()];
  await page.keyboard.press('F1');
  let air = new Set<string>();
  // Sentences are replayed in order, one per round, until the end of the group was told and the
  // rebuilt set is empty.
  for (let count = known + 1; !heard.some((words) => words.includes('Opening has ended')) || air.size; count += 1)
    air = believe(air, await said(count));
  // what a busy computer played late can meet the next one, and that is told
  const ofTimeline = heard.slice(known).filter((words) => !words.includes('came at the same moment'));
  // Allows three sentences and one more for every five seconds: after ten seconds five, though
  // twelve rows came and went.
  assert.ok(ofTimeline.length <= 3 + (Date.now() - begun) / 5000, heard.join('\n'));
  assert.deepEqual((await desk.get<Show>('show')).order, []);
  await Promise.all([page.context().close(), colleague.context().close()]);
});
