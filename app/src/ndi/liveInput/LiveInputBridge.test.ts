import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NdiSource } from '../../../shared/outputs.ts';
import type { NdiService } from '../NdiService.ts';
import { LiveInputBridge } from './LiveInputBridge.ts';
import type { NdiLiveInputFrame } from './receiverMessages.ts';

/** The bridge on an engine that knows some sources, others after a second look, and notes what it is asked for. */
function makeBridge({ known = [], found = [] }: { known?: NdiSource[]; found?: NdiSource[] } = {}) {
  const started: unknown[] = [];
  const acknowledged: unknown[] = [];
  const controller = { isOpen: true };
  const service = {
    listSources: () => known,
    refresh: async () => found,
    getStatus: () => ({ outputs: { render1: { sourceName: 'VM (Render)' } } }),
    startReceiver: async ({ source }: { source: NdiSource }) => void started.push(source),
    ackReceiverFrame: (sequence: unknown) => void acknowledged.push(sequence),
  } as unknown as NdiService;
  const bridge = new LiveInputBridge({
    service: () => service,
    ensureStarted: async () => {},
    send: () => controller.isOpen,
  });
  return { bridge, started, acknowledged, controller };
}

test('only a source that is there can be chosen, and no output of this desktop', async () => {
  const [quay, away, hall] = [
    { name: 'Quay', urlAddress: '10.0.0.1:5961' },
    { name: 'Quay', urlAddress: '10.0.0.2:5961' },
    { name: 'Hall' },
  ];
  const { bridge, started } = makeBridge({ known: [quay, away, { name: 'VM (Render)' }], found: [hall] });
  const refusals: [unknown, string][] = [
    [{ urlAddress: 'x' }, 'NDI_INVALID_SOURCE'],
    ['n'.repeat(513), 'NDI_INVALID_SOURCE'],
    [{ name: 'Quay', urlAddress: 'a'.repeat(1025) }, 'NDI_INVALID_SOURCE'],
    ['quay', 'NDI_SOURCE_NOT_FOUND'],
    ['VM (Render)', 'NDI_FEEDBACK_LOOP'],
  ];
  for (const [request, code] of refusals) await assert.rejects(bridge.start(request), { code });
  for (const request of [' Quay ', away, 'Hall']) await bridge.start(request);
  assert.deepEqual(started, [quay, away, hall]);
});

test('every picture is acknowledged: by the page, after 150 ms without it, at once without a controller', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { bridge, acknowledged, controller } = makeBridge();
  const show = (sequence: number) => bridge.show({ sequence } as NdiLiveInputFrame);
  show(1);
  bridge.acknowledged(1);
  t.mock.timers.tick(150);
  assert.deepEqual(acknowledged.splice(0), [1]);
  show(2);
  bridge.acknowledged(1);
  t.mock.timers.tick(149);
  assert.deepEqual(acknowledged.splice(0), [1]);
  t.mock.timers.tick(1);
  assert.deepEqual(acknowledged.splice(0), [2]);
  controller.isOpen = false;
  show(3);
  assert.deepEqual(acknowledged, [3]);
});
