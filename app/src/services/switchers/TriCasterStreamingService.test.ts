/*
 * Tests the streaming service against a simulated TriCaster, then the validation and the parsing
 * of the stream state by themselves. The injected pause only counts its calls, so repeated status
 * reads take no real waiting time. The desk's states and replaced answers are changed step by step
 * within the first test, so the order of its steps matters.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startTricaster, type TricasterStandIn } from '../../../../tests/support/devices/tricaster.ts';
import { TriCasterStreamingService, validateConfiguration } from './TriCasterStreamingService.ts';
import type { TricasterConnection } from './TricasterConnectionService.ts';
import { parseStreamingActive } from './tricaster/streamingState.ts';

let desk: TricasterStandIn;
let connection: TricasterConnection;
let pauses = 0;
const streaming = new TriCasterStreamingService(async () => {
  pauses += 1;
});
before(async () => {
  desk = await startTricaster();
  connection = { id: 1, url: desk.url, source_type: 'tricaster' } as TricasterConnection;
});
after(() => desk.close());

test('the stream of a TriCaster is switched, and counts when it says so', async () => {
  assert.deepEqual(await streaming.setStreamingActive(connection, true), {
    available: true,
    active: true,
    deviceConfirmed: true,
  });
  assert.deepEqual((await streaming.getStreamingConfigurations(connection)).status, { available: true, active: true });
  // The name is trimmed and the encoder may come as text; '2' is accepted as 2.
  await streaming.selectStreamingPreset(connection, { name: ' Web ', id: 7, encoder: '2' });
  assert.deepEqual(desk.received, ['streaming_toggle=1', 'toggle_streaming_preset']);

  // The command is now answered with an empty success, and the state is gone from the report. An
  // unknown state must not pass for a stream that is off.
  desk.states.delete('streaming');
  desk.instead.set('name=streaming_toggle', (_request, response) => response.end());
  await assert.rejects(streaming.setStreamingActive(connection, false), { code: 'TRICASTER_STREAM_STATE_UNCONFIRMED' });
  // Five reads have four pauses between them. The total also shows that switching on earlier was
  // confirmed by its first read, without a pause.
  assert.equal(pauses, 4);
  desk.instead.clear();
  // The same 403 is told in two ways: a status read turns it into 401, while a rejected command
  // passes it on.
  desk.instead.set('/', (_request, response) => response.writeHead(403).end());
  await assert.rejects(streaming.getStreamingConfigurations(connection), {
    code: 'TRICASTER_AUTH_FAILED',
    statusCode: 401,
  });
  await assert.rejects(streaming.setStreamingActive(connection, true), {
    code: 'TRICASTER_STREAM_COMMAND_REJECTED',
    statusCode: 403,
  });
});

test('what can’t be right is refused before the TriCaster hears of it', async () => {
  const presets: [object, string][] = [
    [{ name: ' ', encoder: 1 }, 'INVALID_STREAM_PRESET'],
    [{ name: 'Web', encoder: 1.5 }, 'INVALID_STREAM_ENCODER'],
    [{ name: 'Web' }, 'INVALID_STREAM_ENCODER'],
  ];
  for (const [body, code] of presets) {
    await assert.rejects(streaming.selectStreamingPreset(connection, { ...body }), { code, statusCode: 400 });
  }
  const configurations: [object, string][] = [
    [{}, 'INVALID_STREAM_NAME'],
    [{ name: 'Web', protocol: 'srt' }, 'INVALID_STREAM_PROTOCOL'],
    [{ name: 'Web', protocol: 'RTMPS', serverUrl: 'rtmp://a/b' }, 'INVALID_RTMP_URL'],
  ];
  // The last case fails because protocol and address must agree: RTMPS is lowercased and then
  // needs an address that begins with rtmps.
  for (const [body, code] of configurations) assert.throws(() => validateConfiguration(body), { code });
  // Without a protocol rtmp is assumed, so this one must not throw.
  validateConfiguration({ name: 'Web', serverUrl: 'rtmp://a/b' });
});

test('a stream is known by what the switcher reports of it', () => {
  const state = (attributes: string) => `<shortcut_state ${attributes} />`;
  assert.equal(parseStreamingActive(state(`name='Streaming' value=' ON '`)), true);
  assert.equal(
    parseStreamingActive(state('name="stream" value="0"') + state('name="streaming_state" value="idle"')),
    false,
  );
  // A name that merely begins with stream is no state; the answer is null, not true.
  assert.equal(parseStreamingActive(state('name="stream_key" value="1"')), null);
});
