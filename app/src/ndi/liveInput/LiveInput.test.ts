import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, mock, test } from 'node:test';
import { type Camera, startCamera } from '../../../../tests/support/devices/camera.ts';
import { syntheticPlatform } from '../../../../tests/support/paintedPages.ts';
import { neverGiveUp } from '../../../../tests/support/patience.ts';
import type { EngineCore } from '../EngineCore.ts';
import type { NdiReceiverState } from '../EngineState.ts';
import { NdiService } from '../NdiService.ts';
import type { NdiServiceStatus } from '../status.ts';
import { READY_TIMEOUT_MS, ReceiverProcess } from './ReceiverProcess.ts';
import type { NdiReceiverConfig } from './receiverMessages.ts';

const registry = mkdtempSync(join(tmpdir(), 'torva-ndi-test-'));
process.env.TORVA_NDI_LOOPBACK_DIR = registry;

let camera: Camera;
let engine: NdiService;
let platform: ReturnType<typeof syntheticPlatform>;
before(async () => {
  neverGiveUp({ mock }, READY_TIMEOUT_MS);
  camera = await startCamera('Quay');
});
afterEach(() => engine.stop());
after(async () => {
  await camera.stop();
  rmSync(registry, { recursive: true, force: true });
});

async function startEngine(): Promise<void> {
  platform = syntheticPlatform();
  engine = new NdiService(platform, { logger: {}, width: 64, height: 36, ndiModuleName: 'loopback-ndi' });
  await engine.start({ serverBaseUrl: 'http://127.0.0.1:9156/', renderToken: 'a' });
}

async function until(matches: (receiver: NdiReceiverState) => boolean): Promise<NdiReceiverState> {
  let { receiver } = engine.getStatus();
  while (!matches(receiver)) [{ receiver }] = (await once(engine, 'status')) as [NdiServiceStatus];
  return receiver;
}

const isShowing = ({ state, frames }: NdiReceiverState) => state === 'active' && frames > 0;

test('a source is shown, and again after its receiver was killed or it was gone itself', async () => {
  await startEngine();
  const { state, source } = await engine.startReceiver({ source: camera.name });
  assert.deepEqual([state, source?.name], ['active', camera.name]);
  const { pid } = await until(isShowing);
  const [picture] = await once(engine, 'receiver-frame');
  assert.deepEqual([picture.xres, picture.yres], [640, 360], 'small, as it asked for');

  process.kill(pid!, 'SIGKILL');
  const lost = await until((receiver) => receiver.state === 'reconnecting');
  assert.equal(lost.lastError?.code, 'NDI_RECEIVER_EXITED');
  const { frames, restarts } = await until(isShowing);
  assert.equal(restarts, 1);

  await camera.stop();
  await until((receiver) => receiver.state === 'waiting');
  camera = await startCamera('Quay');
  await until((receiver) => isShowing(receiver) && receiver.frames > frames);
});

test('new buffer settings reach a receiver that runs; a stop during its restart is a stop', async () => {
  await startEngine();
  await engine.startReceiver({ source: camera.name });
  const { pid } = await until(isShowing);
  engine.setBufferSettings({ mode: 'maximum' });
  const changed = await until((receiver) => receiver.pid !== pid && receiver.targetBufferMs === 250);
  assert.equal(changed.source?.name, camera.name);
  engine.setBufferSettings({ mode: 'low' });
  const stopped = await engine.stopReceiver();
  assert.deepEqual([stopped.state, stopped.source, stopped.pid], ['idle', null, null]);
});

test('a start that fails leaves what is shown as it is, or says why nothing is', async () => {
  await startEngine();
  await engine.startReceiver({ source: camera.name });
  const own = engine.getStatus().outputs.render1.sourceName;
  await assert.rejects(engine.startReceiver({ source: own }), { code: 'NDI_FEEDBACK_LOOP_BLOCKED' });
  await until(isShowing);
  assert.deepEqual([engine.ackReceiverFrame(1.5), engine.ackReceiverFrame('1')], [false, false]);

  const { startHelper } = platform;
  platform.startHelper = (script, options) => {
    const helper = startHelper(script, options);
    helper.kill();
    return helper;
  };
  await assert.rejects(engine.startReceiver({ source: camera.name }), { code: 'NDI_RECEIVER_EARLY_EXIT' });
  const { state, lastError } = engine.getStatus().receiver;
  assert.deepEqual([state, lastError?.code], ['error', 'NDI_RECEIVER_EARLY_EXIT']);
  platform.startHelper = startHelper;

  const both = await Promise.all(['A', camera.name].map((source) => engine.startReceiver({ source })));
  assert.deepEqual(
    both.map(({ source }) => source?.name),
    ['A', camera.name],
    'one after the other',
  );
  await until(isShowing);
});

test('a receiver that never becomes ready is given up, and makes room for the next', async (t) => {
  const child = fork('-', {
    execArgv: ['-e', 'setInterval(() => {}, 1000)'],
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  const core = { logger: {}, settings: {}, platform: { startHelper: () => child } } as unknown as EngineCore;
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const exited = new Promise<void>((exit) => {
    const receiver = new ReceiverProcess(core, {} as NdiReceiverConfig, { report: () => {}, exit: () => exit() });
    void assert.rejects(receiver.ready, { code: 'NDI_RECEIVER_READY_TIMEOUT' });
  });
  t.mock.timers.tick(READY_TIMEOUT_MS);
  assert.equal(child.killed, false, 'it may still become ready');
  t.mock.timers.tick(10_000);
  await exited;
});
