/*
 * Runs the whole engine with synthetic pages and real helper processes, and checks that it
 * recovers, drops and gives back as it should. `makeEngine` sets the shared `engine`, which
 * `until` watches and `afterEach` stops, so a test has one engine at a time. Two bindings stand in
 * for the native one: a loopback that other processes of this computer can receive, and a fake
 * whose messages and failures the tests steer. Several tests move the clock or freeze the sender
 * process, and then wait for a status instead of a fixed time.
 */
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { pbkdf2 } from 'node:crypto';
import { on, once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, mock, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { FAILING_BLUE } from '../../../tests/support/fakeBinding.ts';
import type { SeenFrame } from '../../../tests/support/ndiReceiver.ts';
import { type SyntheticPage, syntheticPlatform } from '../../../tests/support/paintedPages.ts';
import { neverGiveUp } from '../../../tests/support/patience.ts';
import { NdiService } from './NdiService.ts';
import { RenderPreviews } from './pictures/RenderPreviews.ts';
import { READY_TIMEOUT_MS } from './sender/SenderProcess.ts';
import type { SenderCommand } from './sender/senderMessages.ts';
import type { NdiServiceOptions } from './settings.ts';
import type { NdiServiceStatus } from './status.ts';

const support = (file: string) => fileURLToPath(new URL(`../../../tests/support/${file}`, import.meta.url));
/**
 * A new folder for this run, removed at the end, so no sources of an earlier run can be found in
 * it.
 */
const registry = mkdtempSync(join(tmpdir(), 'torva-ndi-test-'));
process.env.TORVA_NDI_LOOPBACK_DIR = registry;
after(() => rmSync(registry, { recursive: true, force: true }));

/**
 * The bytes that tell a picture still lent out from one whose memory has been returned.
 */
const GOOD = 255;
const GIVEN_BACK = 0;
/**
 * The slash in the token shows whether it is encoded in page addresses, where it must appear as
 * `a%2Fb`.
 */
const session = { serverBaseUrl: 'http://127.0.0.1:9156/', renderToken: 'a/b' };
let engine: NdiService;
before(() => neverGiveUp({ mock }, READY_TIMEOUT_MS));
// Stops the engine also after a test that failed half way, so its helper processes don't live on
// into the next.
afterEach(() => engine.stop());

function makeEngine(options: NdiServiceOptions = {}) {
  const platform = syntheticPlatform();
  const errors: string[] = [];
  // The small picture keeps the tests quick. Options come last, so a test can replace the binding.
  engine = new NdiService(platform, { logger: {}, width: 64, height: 36, ndiModuleName: 'loopback-ndi', ...options });
  // Errors are kept as scope and code, such as `sender NDI_SENDER_HUNG`, in the order they were
  // told.
  engine.on('service-error', ({ scope, error }) => errors.push(`${scope} ${error.code}`));
  return { engine, platform, errors };
}

/**
 * Looks at the present status first, since an unchanged one isn't emitted again. It has no time
 * limit of its own: a condition that never comes true keeps the test waiting.
 */
async function until(matches: (status: NdiServiceStatus) => boolean): Promise<NdiServiceStatus> {
  let status = engine.getStatus();
  while (!matches(status)) [status] = (await once(engine, 'status')) as [NdiServiceStatus];
  return status;
}

test('one start opens the four pages, whoever asks; a stop during it leaves nothing running', async () => {
  const { platform } = makeEngine();
  const starts = await Promise.all([engine.start(session), engine.start(session)]);
  // The very same object, so the second call joined the first start instead of making another.
  assert.equal(starts[0], starts[1]);
  // The first two pages reach one server under two host names, which makes them different origins
  // to a browser.
  assert.deepEqual(
    platform.pages.map(({ url }) => url.replace('http://', '').replace(':9156', '')),
    ['127.0.0.1/1/a%2Fb?ndi=1', 'localhost/2/a%2Fb?ndi=1', '127.0.0.1/prompter?ndi=1', '127.0.0.1/stage-timer?ndi=1'],
  );
  assert.match(starts[0].ndiVersion ?? '', /this computer only/);
  await engine.stop();

  // Not awaited, so the stop below meets a start that is still under way.
  const again = engine.start(session);
  const stopped = await engine.stop();
  // The interrupted start must still settle, or its callers would wait for ever.
  await again;
  // The start is called while the stop is running, and is refused instead of queued.
  await assert.rejects(Promise.all([engine.stop(), engine.start(session)]), { code: 'NDI_SERVICE_STOPPING' });
  assert.ok(Object.values(stopped.outputs).every(({ active }) => !active));
  // `platform.pages` holds the pages of both runs, so this covers those opened by the interrupted
  // start too.
  assert.ok(platform.pages.every(({ destroyed }) => destroyed));
});

test('nothing of the show before a stop goes out after it', async () => {
  const { platform } = makeEngine();
  await engine.start(session);
  // At least one picture of the first show has been captured, so there is something that could be
  // left over.
  await until(({ outputs }) => outputs.render1.capturedFrames > 0);
  await engine.stop();
  const { openPaintedPage } = platform;
  platform.openPaintedPage = (options) => {
    const page = openPaintedPage(options) as SyntheticPage;
    // From the second start on, pages have nothing but 255 to show. Any other first byte would
    // come from before the stop.
    for (const { bgra } of page.pictures) bgra.fill(GOOD);
    return page;
  };
  // Subscribed before the start, so the first frame of the new run can't be missed.
  const firstFrame = new Promise<Buffer>((resolve) => {
    engine.subscribeOutputStream('render1', { video: ({ frame }) => resolve(frame) });
  });
  await engine.start(session);
  assert.equal((await firstFrame)[0], GOOD);
});

test('a start that can’t work says why, and the next one tries again', async () => {
  makeEngine({ ndiModuleName: 'a-binding-nobody-has' });
  // The address is refused with its own message although the binding doesn't exist either.
  await assert.rejects(engine.start({ ...session, serverBaseUrl: 'ftp://host' }), /must use http or https/);
  assert.equal(engine.getStatus().lastError?.code, 'NDI_START_FAILED');
  // A different error than before proves that this start was really tried and not answered with
  // the old failure.
  await assert.rejects(engine.start(session), { code: 'NDI_MODULE_UNAVAILABLE' });
  const status = engine.getStatus();
  assert.deepEqual(
    [status.available, status.started, status.lastError?.code],
    [false, false, 'NDI_MODULE_UNAVAILABLE'],
  );
});

test('a sender that keeps ending is started again and again, and at once when somebody asks', async (t) => {
  const { platform, errors } = makeEngine({ ndiModuleName: support('fakeBinding.ts') });
  await engine.start(session);
  t.after(() => delete process.env.FAKE_NDI);
  // Set after the first start, so that sender works and its successors fail.
  process.env.FAKE_NDI = 'broken';
  // Only `setTimeout` is replaced; `setImmediate` stays real and can drive the clock below.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const attempts = () => errors.filter((error) => error === 'sender NDI_SENDER_RESTART_FAILED').length;
  // The tick comes in a later turn of the event loop, when the caller is already listening for the
  // error it brings.
  const pass = () => setImmediate(() => t.mock.timers.tick(30_000));
  platform.helpers[0]!.kill();
  await until(({ available }) => !available);
  while (attempts() < 7) {
    // Counted before the clock moves, so the inner loop ends with exactly the attempt that this
    // tick set off. Errors of other kinds only wake it.
    const before = attempts();
    pass();
    while (attempts() === before) await once(engine, 'service-error');
  }
  // No time passes here: the eighth attempt comes from the call itself, not from a timer.
  assert.equal((await engine.start(session)).available, false);
  assert.equal(attempts(), 8);

  delete process.env.FAKE_NDI;
  // With the binding working again, the next timed attempt succeeds without anybody asking.
  pass();
  await until(({ available }) => available);
});

test('a sender that hangs is replaced, and one that only slept with the computer isn’t', async (t) => {
  const { platform, errors } = makeEngine();
  await engine.start(session);
  engine.handleTestPatternCommand({ outputId: 'render1', enabled: true });
  const goesOut = ({ outputs }: NdiServiceStatus) => outputs.render1.goesOut && outputs.render2.goesOut;
  await until(goesOut);
  // Found by the script in its arguments, as the platform may have started other helpers.
  const sender = platform.helpers.find(({ spawnargs }) => spawnargs.some((part) => part.includes('sender-worker')))!;

  // Freezes the process without ending it, so the engine sees silence and no exit.
  process.kill(sender.pid!, 'SIGSTOP');
  const now = performance.now.bind(performance);
  // The clock leaps ahead by an hour, as it does for a computer that wakes from sleep.
  t.mock.method(performance, 'now', () => now() + 3_600_000);
  const { droppedFrames, sentFrames } = engine.getStatus().outputs.render1;
  // More than five further drops show that the engine went on working against the silent sender.
  // Only then is the sender woken, and after that it must send again.
  await until(({ outputs }) => outputs.render1.droppedFrames > droppedFrames + 5);
  process.kill(sender.pid!, 'SIGCONT');
  await until(({ outputs }) => outputs.render1.sentFrames > sentFrames + 5);
  // The long silence by the clock alone didn't count as hanging.
  assert.deepEqual(errors, []);

  // Frozen again, but this time no leap explains the silence, so the sender is given up.
  process.kill(sender.pid!, 'SIGSTOP');
  const { outputs } = await until(({ available }) => !available);
  // Neither output may claim to go out while there is no sender.
  assert.deepEqual([outputs.render1.goesOut, outputs.render2.goesOut], [false, false]);
  await until(goesOut);
  assert.equal(errors[0], 'sender NDI_SENDER_HUNG');
});

test('a page that can’t load is opened again, one that dies while it loads too, and each is told as it was', async () => {
  const { platform, errors } = makeEngine();
  const messages: string[] = [];
  engine.on('service-error', ({ error }) => messages.push(error.message + error.stack));
  const { openPaintedPage } = platform;
  platform.openPaintedPage = (options) => {
    const page = openPaintedPage(options) as SyntheticPage;
    // The new page is already in the list, so 1 and 2 are the first pages of render1 and render2.
    // Pages opened in their place have higher numbers and load normally.
    const count = platform.pages.length;
    if (count === 1) {
      // Tells the failure twice, as an event and as a rejection, both with the full address and so
      // with the token in it.
      page.load = async (url) => {
        page.emit('load-failed', { code: 'ERR_REFUSED', description: 'net::ERR_REFUSED', url });
        throw Object.assign(new Error(`net::ERR_REFUSED (${url})`), { code: 'ERR_REFUSED' });
      };
    }
    if (count === 2) {
      // This load ends only when the page closes, as for a page whose process dies under it.
      page.load = () => new Promise((_, reject) => page.once('closed', () => reject(new Error('net::ERR_ABORTED'))));
      // In a later turn, so that the load has begun before the crash.
      setImmediate(() => page.crash());
    }
    return page;
  };
  await engine.start(session);
  await until(({ outputs }) => Object.values(outputs).every(({ renderReady }) => renderReady));
  // Both tellings of the first failure are reported. For the second page the crash is told, but
  // not the aborted load that follows from it.
  assert.deepEqual(errors, [
    'render1 NDI_RENDER_LOAD_FAILED',
    'render1 ERR_REFUSED',
    'render2 NDI_RENDER_PROCESS_GONE',
  ]);
  assert.doesNotMatch(messages.join(), /a%2Fb/, 'the account’s token is in no log');
});

test('a binding that leaves colours as they are gets them with straight alpha, also those that stand still', async () => {
  const { platform } = makeEngine({ ndiModuleName: support('fakeBinding.ts') });
  await engine.start(session);
  engine.subscribeOutputStream('render1', { video: () => {} });
  // All pictures become the same one, so each frame that shows something has the same expected
  // pixel.
  for (const { pictures } of platform.pages) pictures.fill(pictures[0]!);
  const sender = platform.helpers.find(({ spawnargs }) => spawnargs.some((part) => part.includes('sender-worker')));
  let seen = 0;
  for await (const [{ kind, data }] of on(sender!, 'message')) {
    // Other messages and fully transparent frames say nothing about colour.
    if (kind !== 'video' || !data[3]) continue;
    // With colours multiplied by alpha, none could exceed the alpha of 128. The 255 shows that
    // this was undone.
    assert.deepEqual(data.slice(0, 4), [0, 128, 255, 128]);
    // One picture in a hundred seconds: nearly all of the ten frames counted are the standing
    // picture sent again, and they must have the same colours.
    for (const page of platform.pages) page.setFps(0.01);
    seen += 1;
    if (seen === 10) break;
  }
});

test('failed sends free their places: the picture goes on after them', async () => {
  const { platform, errors } = makeEngine({ ndiModuleName: support('fakeBinding.ts') });
  await engine.start(session);
  engine.subscribeOutputStream('render1', { video: () => {} });
  const page = platform.pages[0]!;
  // A copy, because `fill` overwrites the page's own array.
  const good = [...page.pictures];
  // The same size as a good picture, but in the colour that the fake binding refuses.
  const failing = { ...good[0]!, bgra: Buffer.alloc(good[0]!.bgra.length, Buffer.from([FAILING_BLUE, 0, 0, 255])) };
  page.pictures.fill(failing);
  await until(({ outputs }) => outputs.render1.lastError?.code === 'ADAPTER_GONE');
  // Put back into the same array, since that is the one the page paints from.
  page.pictures.splice(0, good.length, ...good);
  const { sentFrames } = engine.getStatus().outputs.render1;
  // If failed sends kept their places, no room would be left and the count would stand still.
  await until(({ outputs }) => outputs.render1.sentFrames > sentFrames + 5);
  const told = errors.filter((error) => error.startsWith('render1'));
  // Many pictures failed in the meantime, yet an equal error isn't reported again.
  assert.deepEqual(told, ['render1 ADAPTER_GONE'], 'the same failure is told once');
});

test('sound that a busy loop can’t get rid of is given up before it fills the memory', async (t) => {
  const { platform } = makeEngine({ ndiModuleName: support('fakeBinding.ts') });
  await engine.start(session);
  const sender = platform.helpers.find(({ spawnargs }) => spawnargs.some((part) => part.includes('sender-worker')))!;
  const waiting: unknown[] = [];
  // Bound before the method is replaced, so the replacement can still reach the real one.
  const send = sender.send.bind(sender) as (...message: unknown[]) => boolean;
  const sent = { nativeSendMs: 0, queueDepth: 0, queuePeak: 0, prebufferMs: 0 };
  // Pictures are confirmed at once without being sent, the sound of render1 is neither sent nor
  // confirmed, and everything else goes to the process as usual.
  t.mock.method(sender, 'send', (message: SenderCommand & { outputId?: string }, ...rest: unknown[]) => {
    // on a busy computer the process would seem to hang: its pictures count the time that the test lets pass
    if (message.type === 'video') return sender.emit('message', { ...message, ...sent, type: 'video-sent' });
    const isStuck = message.type === 'audio' && message.outputId === 'render1';
    // `push` returns the new length, so this is true: to the engine, the message was accepted.
    return isStuck ? waiting.push(message) > 0 : send(message, ...rest);
  });
  let blocks = 0;
  const count = () => {
    blocks += 1;
  };
  engine.subscribeOutputStream('render1', { audio: count });
  const now = performance.now.bind(performance);
  let passed = 0;
  t.mock.method(performance, 'now', () => now() + passed);
  while (blocks < 60) {
    // Each round makes a whole second of sound due, while the real pause is just long enough for
    // timers to run.
    passed += 1000;
    await pause(20);
  }
  // At most 32 blocks may be unconfirmed; what comes after them has to be dropped rather than
  // queued.
  assert.ok(waiting.length <= 32, `${waiting.length} blocks of sound are waiting`);
  // With 60 blocks made, at least 28 must have been counted as dropped.
  assert.ok(engine.getStatus().outputs.render1.audioDroppedFrames >= blocks - 32);
});

test('a picture’s memory is given back once everybody has read it', async (t) => {
  const { platform } = makeEngine({ ndiModuleName: support('fakeBinding.ts') });
  const { openPaintedPage } = platform;
  // Pictures handed out and not yet given back.
  let inUse = 0;
  platform.openPaintedPage = (options) => {
    const page = openPaintedPage(options) as SyntheticPage;
    const paint = page.paint.bind(page);
    page.paint = () => {
      const { width, height } = options;
      const bgra = Buffer.alloc(width * height * 4, GOOD);
      inUse += 1;
      const giveBack = () => {
        inUse -= 1;
        // Overwritten as soon as it is returned, so anybody who reads too late finds 0 instead of
        // 255.
        bgra.fill(GIVEN_BACK);
      };
      paint({ width, height, bgra, giveBack });
    };
    return page;
  };
  await engine.start(session);
  // Far faster than any reader takes pictures, so many overlap.
  const painting = setInterval(() => platform.pages[0]!.paint(), 1);
  // with every thread at work, a picture waits while many others are painted
  const work = () => painting.hasRef() && pbkdf2('', '', 3000, 64, 'sha512', work);
  // Four jobs, the usual size of Node's thread pool. Each starts itself again when it is done, so
  // the pool stays full.
  for (let thread = 0; thread < 4; thread += 1) work();
  // `unref` does more than it seems: it makes `hasRef` false, which ends the chain of jobs in
  // `work`. Clearing the interval ends the painting.
  t.after(() => clearInterval(painting.unref()));
  // A second reader of the same pictures next to the sender, so memory must wait for both.
  const previews = new RenderPreviews({
    subscribe: (id, take) => engine.subscribeOutputPreview(id, take),
    send: ({ frame }) => seen.add(frame[0]!),
  });
  await previews.start('render1', async () => {});

  const seen = new Set<number>();
  let sent = 0;
  const sender = platform.helpers.find(({ spawnargs }) => spawnargs.some((part) => part.includes('sender-worker')));
  for await (const [{ kind, name, data }] of on(sender!, 'message')) {
    // Only the first page is painted at this speed, so only its output counts.
    if (kind !== 'video' || name !== 'Torva Render 1') continue;
    seen.add(data[0]);
    sent += 1;
    if (sent === 50) break;
  }
  previews.stop('render1');
  // A single 0 from the sender or the previews would mean that memory was returned while somebody
  // still needed it.
  assert.deepEqual([...seen], [GOOD]);
  // Up to three pictures for each of the four pages may be under way; a leak would have left far
  // more.
  assert.ok(inUse <= 4 * 3, `${inUse} pictures are still in use`);
});

test('a program of this computer sees picture, transparency and sound, and sees them again after a crash', async (t) => {
  const { platform, errors } = makeEngine();
  const { outputs } = await engine.start(session);
  const name = outputs.render1.sourceName;
  engine.handleTestPatternCommand({ outputId: 'render1', enabled: true });
  // A process of its own, so picture and sound really leave the engine and its sender.
  const receiver = fork(support('ndiReceiver.ts'), { serialization: 'advanced' });
  t.after(() => receiver.kill());
  receiver.send([name]);
  // Listens anew at each call and passes over frames until one fits.
  const next = async (matches: (frame: SeenFrame) => boolean) => {
    for await (const [frame] of on(receiver, 'message') as AsyncIterable<[SeenFrame]>) if (matches(frame)) return frame;
    throw new Error('The receiver ended');
  };
  const seen = await next(({ type, pixel }) => type === 'video' && !!pixel);
  assert.deepEqual([seen.width, seen.height], [64, 36]);
  assert.deepEqual(seen.pixel, [0, 128, 255, 128], 'straight alpha');
  // The pip may begin at the very end of a block.
  const pip = await next(({ type, peak = 0 }) => type === 'audio' && peak > 0.24);
  // Together with the search above, this holds the peak between 0.24 and 0.26, so sound that was
  // halved or doubled would fail.
  assert.ok(pip.peak! < 0.26);
  // All four outputs are found in the network, though the receiver is connected to one.
  await until(({ outputs, discovery }) => outputs.render1.connectedReceivers === 1 && discovery.sourceCount === 4);
  // Discovery counts the engine's own outputs, but the list to choose from leaves them out, so no
  // output can be fed with itself.
  assert.deepEqual(engine.listSources(), [], 'own outputs are no live input');
  assert.equal(engine.getOutputSource('render1')?.name, name);

  const sender = platform.helpers.find(({ spawnargs }) => spawnargs.some((part) => part.includes('sender-worker')));
  // The process gets no chance to take leave, unlike in an ordered stop.
  sender?.kill('SIGKILL');
  await until(({ available }) => !available);
  // A page dies while there is no sender either, so both recoveries have to work side by side.
  platform.pages[1]!.crash();
  await until(({ available, outputs }) => available && outputs.render2.renderReady);
  const before = BigInt(seen.timecode);
  // The later timecode rules out a frame that was still on its way from before the crash. The
  // receiver was never told to connect again.
  const back = await next(({ type, timecode }) => type === 'video' && BigInt(timecode) > before + 10_000_000n);
  assert.equal(back.source, name);
  assert.ok(errors.includes('sender NDI_SENDER_EXITED') && errors.includes('render2 NDI_RENDER_PROCESS_GONE'));
  // Four pages from the start and one for render2; the sender's end cost none of the others their
  // page.
  assert.equal(platform.pages.length, 5, 'only the broken page was opened again');
});

test('subscriptions end with their last taker, and what can’t be subscribed says so', () => {
  // Never started: subscribing and its checks don't need a running engine.
  makeEngine();
  assert.throws(() => engine.subscribeOutputStream('prompter', { video: () => {} }), /must be render1 or render2/);
  assert.throws(() => engine.subscribeOutputStream('render1', {}), /At least one/);
  // A taker that is no function is accepted quietly. What comes back is still a function, and
  // calling it to unsubscribe must not throw.
  assert.doesNotThrow(engine.subscribeOutputPreview('render1', 'no function'));
  // Sound for an unknown output is refused with false, not with an error.
  assert.equal(engine.pushMicrophoneAudio({ outputId: 'nobody' }), false);
});
