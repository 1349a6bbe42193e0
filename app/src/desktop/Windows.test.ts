/*
 * Drives `Windows` and `StartRecovery` through whole starts with fake windows and mocked timers,
 * so that waits of many seconds take no real time. `startDesktop` renews the shared `opened`,
 * `quits` and `outputsStarted` and opens both windows. A test then plays the system's part by
 * emitting window events, settling the outputs and moving time with `pass`. The last test leaves
 * `Windows` out and gives `StartRecovery` an object that counts its calls.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { beforeEach, mock, test } from 'node:test';
import { ownHome } from '../../../tests/support/ownHome.ts';
import type { DesktopWindow, WindowOptions } from '../platform/DesktopPlatform.ts';
import type { DesktopSession } from './desktopSession.ts';

ownHome();
/**
 * Imported dynamically, because static imports would run before `ownHome()`.
 */
const { writeDesktopSession, clearDesktopSession } = await import('./desktopSession.ts');
const { StartRecovery } = await import('./startRecovery.ts');
const { SIGN_IN_PAGE, Windows } = await import('./Windows.ts');
for (const level of ['log', 'info', 'warn', 'error'] as const) mock.method(console, level, () => {});

/** A window whose page loads when the test says so. */
class FakeWindow extends EventEmitter {
  url = '';
  loads = 0;
  destroyed = false;
  shown = 0;
  readonly options: WindowOptions;

  constructor(options: WindowOptions) {
    super();
    this.options = options;
  }

  /**
   * Resolves at once and emits nothing: a splash gets ready only when a test emits
   * `ready-to-show`.
   */
  async load(url: string): Promise<void> {
    this.url = url;
    this.loads++;
  }
  async allowMediaCapture(): Promise<void> {}
  maximize(): void {}
  show(): void {
    this.shown++;
  }
  /**
   * Emits `closed` before it returns, so the handlers in `Windows` have already run when the
   * caller goes on.
   */
  destroy(): void {
    this.destroyed = true;
    this.emit('closed');
  }
}

let opened: FakeWindow[];
let quits: number;
let outputsStarted: () => void;

function startDesktop(signedIn: boolean, startServer = async () => {}) {
  opened = [];
  quits = 0;
  if (signedIn) writeDesktopSession({ render_token: 'abc' } as DesktopSession);
  else clearDesktopSession();
  // The executor runs at once, so `outputsStarted` is set before anything can wait. Until a test
  // calls it, the outputs hang.
  const outputs = new Promise<void>((resolve) => {
    outputsStarted = resolve;
  });
  const windows = new Windows({
    platform: {
      app: { quit: () => void quits++ },
      openWindow: (options: WindowOptions) => {
        const window = new FakeWindow(options);
        opened.push(window);
        return window as unknown as DesktopWindow;
      },
    },
    server: { port: 9157, start: startServer },
    localOrigins: () => [],
    isQuitting: () => false,
    startOutputs: () => outputs,
    previews: { markResizeActive: () => {}, clearResize: () => {} },
  } as unknown as ConstructorParameters<typeof Windows>[0]);
  windows.createWindow();
  // The splash is opened first and the controller second, both before `createWindow` returns.
  const [splash, controller] = opened as [FakeWindow, FakeWindow];
  return { windows, splash, controller };
}

/** Lets time pass in small steps, so that whoever waits can act in between. */
async function pass(milliseconds: number): Promise<void> {
  // One big tick would miss timers that are set only after an earlier wait has ended.
  // `setImmediate` isn't mocked and lets pending promises run before each step: `pass(100)` ticks
  // twice, with three such turns.
  for (let passed = 0; passed < milliseconds; passed += 50) {
    await new Promise(setImmediate);
    mock.timers.tick(50);
  }
  await new Promise(setImmediate);
}

// Each test enables its own choice of mocked timers, which fails while an earlier choice is still
// active.
beforeEach(() => mock.timers.reset());

test('the controller comes when outputs have had their start and the splash its five seconds', async (t) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const { windows, splash, controller } = startDesktop(true);
  await pass(500);
  splash.emit('ready-to-show');
  // The splash's time must come from timers: a wait worked out from `Date.now()` would go wrong
  // with this jump.
  t.mock.method(Date, 'now', () => 0); // the network has corrected the computer's clock
  assert.equal(controller.url, 'http://127.0.0.1:9157/controller');
  windows.focusMainWindow();
  assert.deepEqual([splash.shown, controller.shown], [1, 0], 'a second start brings the splash forward');

  outputsStarted();
  // The splash was ready at 500 ms and may go at 5500. This reaches 5300, where it must still be
  // there; the next 300 lead to 5600.
  await pass(4800);
  assert.deepEqual([splash.destroyed, controller.shown], [false, 0]);
  await pass(300);
  assert.deepEqual([splash.destroyed, controller.shown], [true, 1]);

  controller.emit('gone', { reason: 'crashed' });
  await pass(1100);
  assert.deepEqual([controller.loads, controller.url], [2, 'http://127.0.0.1:9157/controller']);

  controller.destroy();
  // `Windows` waits 650 ms after the close before it quits: 600 is too early, 700 is enough.
  await pass(600);
  assert.equal(quits, 0);
  await pass(100);
  assert.equal(quits, 1);
});

test('neither a splash that never comes nor outputs that hang keep anybody from his work', async () => {
  // Signed out, only the splash is waited for, 5 seconds. Signed in, the 15 seconds for the
  // outputs come first and the splash's 5 follow, which makes 20. Each case is checked 100 ms
  // before and 100 ms after its limit.
  for (const [signedIn, patience] of [
    [false, 5000],
    [true, 20_000],
  ] as const) {
    mock.timers.reset();
    mock.timers.enable({ apis: ['setTimeout', 'Date'] });
    const { controller } = startDesktop(signedIn);
    await pass(patience - 100);
    assert.deepEqual([controller.url === SIGN_IN_PAGE, controller.shown], [!signedIn, 0]);
    await pass(200);
    assert.equal(controller.shown, 1);
  }
});

test('whoever is signed in and can’t get to the controller learns why, and gets there later', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  let isBusy = true;
  const { windows, controller } = startDesktop(true, async () => {
    if (isBusy) throw new Error('Other programs have the ports.');
  });
  await pass(100);
  assert.deepEqual([controller.url, windows.failure], [SIGN_IN_PAGE, 'Other programs have the ports.']);
  await assert.rejects(windows.enter());
  isBusy = false;
  // Without this, `enter` would wait for its 15-second timer, which nobody moves on here.
  outputsStarted();
  await windows.enter();
  assert.deepEqual([controller.url, windows.failure], ['http://127.0.0.1:9157/controller', '']);
});

test('an installed desktop that fails in its first half minute recovers, but not for ever', async () => {
  mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  let signInShown = 0;
  let created = 0;
  const windows = {
    controller: {} as DesktopWindow | null,
    showSignInWindow: async () => void signInShown++,
    createWindow: () => void created++,
  };
  const recovery = new StartRecovery(windows, () => false, true);
  const page = new EventEmitter();
  recovery.watch(page as unknown as DesktopWindow);
  // Of three crashes the first two bring the sign-in page, and the third is left alone.
  for (let failures = 0; failures < 3; failures++) page.emit('gone', { reason: 'crashed' });
  assert.equal(signInShown, 2);

  windows.controller = null;
  for (let closes = 0; closes < 4; closes++) {
    recovery.controllerClosed();
    // Gives the recovery time to open a window again. Four closes lead to three new windows.
    await pass(450);
  }
  assert.equal(created, 3);
  await pass(30_000);
  // With `false` as its last argument even a fresh recovery opens nothing, so the count stays at
  // 3.
  new StartRecovery(windows, () => false, false).controllerClosed();
  await pass(450);
  assert.equal(created, 3);
});
