/*
 * Tests the bridge between engine and pages on a made-up desktop, and the two ends of the preview
 * path without any desktop. `desktop` puts a stub in place of the shell, records what is sent and
 * stored, and returns `ask`, which calls a channel as a page would. The first three tests go
 * through these channels or emit on an engine that was never started. The last two feed pictures
 * by hand into the packing and the pacing of previews.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { afterEach, test } from 'node:test';
import sharp from 'sharp';
import { syntheticPlatform } from '../../../tests/support/paintedPages.ts';
import type { BridgeLink } from '../../shared/desktop.ts';
import type { PreviewFrame } from '../../shared/outputs.ts';
import type { DesktopPlatform, DesktopWindow } from '../platform/DesktopPlatform.ts';
import type { DesktopShell } from './desktopShell.ts';
import type { NdiDiagnostic } from './EngineCore.ts';
import { NdiBridge } from './NdiBridge.ts';
import type { NdiPreviewFrame } from './OutputFeeds.ts';
import { packedPreviews } from './pictures/packedPreviews.ts';
import { pictureMembers } from './pictures/pictureMembers.ts';
import { type RenderPreviewFrame, RenderPreviews } from './pictures/RenderPreviews.ts';

type Answer = (from: unknown, ...values: unknown[]) => unknown;
const controllerPage = { url: 'http://127.0.0.1:9156/controller' };

/** A desktop with one controller window, whose bridge messages a test sends and reads. */
function desktop({ renderToken }: { renderToken?: string } = {}) {
  // Channels that answer and channels that merely listen share one map, so `ask` reaches both.
  const channels = new Map<string, Answer>();
  const sent: [string, unknown][] = [];
  const entries: NdiDiagnostic[] = [];
  const controller = Object.assign(new EventEmitter(), {
    ...controllerPage,
    destroyed: false,
    send: (channel: string, payload: unknown) => void sent.push([channel, payload]),
  }) as unknown as DesktopWindow;
  // The window and channel members stand after the spread, so they win over those of the synthetic
  // platform.
  const platform = {
    ...syntheticPlatform(),
    windows: () => [controller],
    handle: (channel: string, answer: Answer) => channels.set(channel, answer),
    listen: (channel: string, take: Answer) => channels.set(channel, take),
  } as unknown as DesktopPlatform;
  const shell: DesktopShell = {
    platform,
    log: { info: () => {}, warn: () => {}, error: () => {} },
    serverPort: () => 9156,
    renderToken: () => renderToken,
    controllerWindow: () => controller,
    isLocalAppUrl: () => true,
    // A sender counts as trusted by its exact address; the code on the error is what the tests
    // look for.
    assertTrustedNdiIpc: (from) => {
      if (from.url !== controllerPage.url) throw Object.assign(new Error('no'), { code: 'NDI_UNTRUSTED_IPC' });
    },
    noteOutputs: () => {},
    appendDiagnosticEntry: (entry) => {
      entries.push(entry);
      // The id is the number of entries so far, `1` for the first. Returning an entry at all is
      // what lets the process list follow.
      return { id: String(entries.length), timestamp: 'now' };
    },
    hostResourceSnapshot: async () => ({ logicalCpuCount: 8 }),
    systemProcessSnapshot: async (roles) => ({ main: roles.get(process.pid) }),
  };
  const bridge = new NdiBridge(shell);
  bridge.registerChannels();
  afterEach(() => bridge.stopNdiService());
  // Being async, it turns a handler that throws at once into a rejected promise, which
  // `assert.rejects` needs.
  const ask = async (channel: string, value?: unknown, from: object = controllerPage) =>
    channels.get(channel)?.(from, value);
  return { bridge, ask, sent, entries };
}

test('without an account the outputs stay off, and pages hear it from the call they make', async () => {
  // No `renderToken` is given, so the bridge returns the engine's status without trying a start.
  const { ask, sent } = desktop();
  const status = (await ask('ndi:get-status')) as { started: boolean };
  assert.equal(status.started, false);
  await assert.rejects(ask('ndi:refresh-sources'), { code: 'NDI_NOT_STARTED' });
  // The refusal came back through the call itself; no event went to the controller window besides.
  assert.deepEqual(sent, []);
});

test('only trusted pages reach the outputs', async () => {
  const { ask } = desktop();
  const stranger = { url: 'https://example.org' };
  await assert.rejects(ask('ndi:get-status', undefined, stranger), { code: 'NDI_UNTRUSTED_IPC' });
  // These two channels don't reject a stranger: one answers that nothing was stopped, the other
  // answers nothing.
  assert.deepEqual(await ask('ndi:stop-render-preview', 'render1', stranger), { stopped: false });
  assert.equal(await ask('ndi:microphone-audio', {}, stranger), undefined);
});

test('findings about speed carry what the computer was doing, its processes once in a while', async () => {
  const { bridge, entries } = desktop();
  const finding = {
    level: 'warning',
    area: 'NDI audio',
    code: 'NDI_AUDIO_SENDER_DROP',
    title: '',
    message: '',
  } as const;
  // The bridge attaches its listeners when it makes the engine, so findings can be emitted without
  // a start.
  const service = bridge.getNdiService();
  // Both findings get a reading of resources, but the second falls within fifteen seconds of the
  // first and brings no process list. That makes three entries here.
  for (let count = 0; count < 2; count += 1) service.emit('diagnostic', { ...finding, details: { output: 'render1' } });
  service.emit('diagnostic', { ...finding, code: 'OTHER', details: {} });
  // The bridge doesn't wait for its reports. The stubs settle without timers, so one turn of the
  // event loop is enough to have all entries stored.
  await new Promise(setImmediate);
  // Sorted, because `OTHER` is stored at once and so comes before the findings that wait for their
  // readings.
  assert.deepEqual(entries.map(({ code }) => code).sort(), [
    'NDI_AUDIO_SENDER_DROP',
    'NDI_AUDIO_SENDER_DROP',
    'NDI_SYSTEM_PROCESS_SNAPSHOT',
    'OTHER',
  ]);
  const audio = entries.find(({ code }) => code === 'NDI_AUDIO_SENDER_DROP');
  // The finding's own details stay, and the reading is added under a name of its own.
  assert.deepEqual(audio?.details, { output: 'render1', systemResources: { logicalCpuCount: 8 } });
});

test('previews reach the page’s listener in order, and look as they were made', async () => {
  let receive: (payload: unknown) => void = () => {};
  const link = {
    on: (_: string, take: typeof receive) => {
      receive = take;
      return () => {};
    },
    send: () => {},
  } as unknown as BridgeLink;
  // The packed message goes straight to the page's listener, as if the desktop had carried it.
  const send = packedPreviews((frame) => receive(frame));
  // The four bytes are repeated over the whole buffer, 16 × 16 × 4 = 1,024 bytes of one colour.
  const plain = (...bgra: number[]) => ({ width: 16, height: 16, frame: Buffer.alloc(16 * 16 * 4, Buffer.from(bgra)) });
  // Random bytes hardly compress, so these 518,400 bytes are far more work than the two small
  // pictures behind them, which could overtake if order weren't kept.
  const noise = { width: 480, height: 270, frame: randomBytes(480 * 270 * 4) };
  const pictures = [noise, plain(240, 20, 60, 255), plain(0, 0, 200, 100)];
  const shown: PreviewFrame[] = [];
  await new Promise<void>((resolve) => {
    pictureMembers(link).onRenderPreviewFrame((preview) => {
      shown.push(preview);
      if (shown.length === pictures.length) resolve();
    });
    send({ sequence: -1, ...noise, frame: Buffer.alloc(8) } as RenderPreviewFrame); // a broken one holds up none
    for (const [sequence, picture] of pictures.entries()) send({ sequence, ...picture } as RenderPreviewFrame);
  });
  assert.deepEqual(
    shown.map(({ sequence }) => sequence),
    [0, 1, 2],
  );
  // The sources are BGRA and the expected values RGBA: 240, 20, 60, 255 becomes 60, 20, 240, 255.
  // The noise at index 0 is skipped, hence `at + 1` below.
  for (const [at, rgba] of [
    [60, 20, 240, 255],
    [200, 0, 0, 100],
  ].entries()) {
    // An image may come without an alpha channel when it is opaque; adding one keeps four values
    // to a pixel.
    const pixels = await sharp(shown[at + 1]!.frame)
      .ensureAlpha()
      .raw()
      .toBuffer();
    for (const [channel, value] of rgba.entries()) {
      // A difference of up to 7 passes, as packing may shift colours slightly.
      assert.ok(Math.abs(pixels[channel]! - value) < 8, `${[...pixels.subarray(0, 4)]}, not ${rgba}`);
    }
  }
});

test('a preview is small, paced, ends with the newest picture and rests while the window is resized', async () => {
  // the preview's own timers don't hold the process
  const hold = setInterval(() => {}, 1000);
  const sent: RenderPreviewFrame[] = [];
  let arrived = () => {};
  let paint: (frame: NdiPreviewFrame) => void = () => {};
  const previews = new RenderPreviews({
    subscribe: (_, take) => {
      paint = take;
      return () => {};
    },
    send: (frame) => {
      sent.push(frame);
      arrived();
    },
  });
  // Waits until the latest preview sent is the one asked for. It also looks at once, since that
  // preview may have arrived before anybody waited.
  const comes = (sequence: number) =>
    new Promise<void>((resolve) => {
      arrived = () => sent.at(-1)?.sequence === sequence && resolve();
      arrived();
    });
  const picture = (blue: number): NdiPreviewFrame => ({
    outputId: 'render1',
    sequence: blue,
    width: 960,
    height: 540,
    fourCC: 0,
    lineStrideBytes: 3840,
    frame: Buffer.alloc(960 * 540 * 4, Buffer.from([blue, 0, 0, 128])),
  });
  // A blank id is answered with an error as a value, not with a rejection.
  assert.deepEqual(await previews.start(' ', async () => {}), { started: false, error: 'Missing output id' });
  await previews.start('render1', async () => {});
  const begun = performance.now();
  // Sixteen pictures, 4 to 64 in steps of 4, painted without a pause, so pacing has to drop some
  // and still end with 64.
  for (let blue = 4; blue <= 64; blue += 4) paint(picture(blue));
  await comes(64);
  // One preview may go at once and one more for each 160 ms: after 320 ms at most three.
  assert.ok(sent.length <= 1 + (performance.now() - begun) / 160, `${sent.length} previews`);
  const last = sent.at(-1)!;
  // Half of 960 × 540 on each side, and 480 × 270 × 4 = 518,400 bytes.
  assert.deepEqual([last.width, last.height, last.frame.length], [480, 270, 518_400]);
  // Blue 64 was multiplied by an alpha of 128; undone, 64 × 255 / 128 = 127.5, rounded to 128.
  assert.deepEqual([...last.frame.subarray(0, 4)], [128, 0, 0, 128], 'the newest, with straight alpha');

  previews.markResizeActive();
  paint(picture(80));
  previews.clearResize();
  paint(picture(96));
  await comes(96);
  // Picture 80 was painted during the resize and must not turn up later either.
  assert.ok(sent.every(({ sequence }) => sequence !== 80));

  const shown = sent.length;
  // Nothing is painted between the two starts, so the one further preview is the last picture sent
  // again.
  await previews.start('render1', async () => {});
  assert.deepEqual([sent.length, sent.at(-1)!.sequence], [shown + 1, 96], 'a page that is loaded again has a picture');
  assert.deepEqual(previews.stop('render1'), { stopped: true, outputId: 'render1' });
  clearInterval(hold);
});
