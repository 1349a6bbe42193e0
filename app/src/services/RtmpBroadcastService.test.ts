/*
 * Tests the broadcast from the checks of its settings to its end, with a small Node script in the
 * place of ffmpeg. The helper broadcast builds an engine with a loopback NDI module and a service
 * that runs the encoder behind a bridge process. A test's script decides when the encoder reports
 * progress, complains or exits, and a sign file lets the test choose the moment. Tests of long
 * silences mock setInterval in this process, while the script goes on in real time. The engine is
 * shared through one variable and stopped after each test.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { on, once } from 'node:events';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer as createPlainServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, mock, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { createServer } from 'node:tls';
import { syntheticPlatform } from '../../../tests/support/paintedPages.ts';
import { neverGiveUp } from '../../../tests/support/patience.ts';
import { NdiService } from '../ndi/NdiService.ts';
import { READY_TIMEOUT_MS } from '../ndi/sender/SenderProcess.ts';
import { normalizeRtmpConfig, RtmpBroadcastService } from './RtmpBroadcastService.ts';
import { encoderFailure } from './rtmp/encoderText.ts';
import { buildFfmpegArgs } from './rtmp/ffmpegArgs.ts';
import type { RtmpBroadcastStatus } from './rtmp/status.ts';
import { TlsTunnel } from './rtmp/TlsTunnel.ts';

const folder = mkdtempSync(join(tmpdir(), 'torva-broadcast-'));
// Set while the module loads, before a test starts an engine.
process.env.TORVA_NDI_LOOPBACK_DIR = folder;
after(() => rmSync(folder, { recursive: true, force: true }));
/**
 * The slash inside the key is deliberate: it has to survive the cleaning of slashes at the ends,
 * and the piece after it is what the search for leaked keys looks for.
 */
const config = { streamName: 'News', server: 'rtmp://host/live', streamKey: 'se/cret', outputId: 'render1' };

test('what can’t be broadcast says why', () => {
  const cases: [object, string][] = [
    [{ streamName: ' ' }, 'RTMP_STREAM_NAME_REQUIRED'],
    [{ server: '///' }, 'RTMP_SERVER_REQUIRED'],
    [{ server: 'host/live' }, 'RTMP_SERVER_INVALID'],
    [{ server: 'http://host' }, 'RTMP_SERVER_INVALID'],
    [{ outputId: 'prompter' }, 'RTMP_SOURCE_INVALID'],
    [{ streamKey: '/' }, 'RTMP_STREAM_KEY_REQUIRED'],
    [{ streamKey: 'a\tb' }, 'RTMP_STREAM_KEY_INVALID'],
  ];
  // Each change is laid over settings that are valid, so the code can come from the one changed
  // field alone.
  for (const [change, code] of cases) assert.throws(() => normalizeRtmpConfig({ ...config, ...change }), { code });
  // Spaces around a value, slashes before the key and slashes after the server go; the capitals of
  // the scheme and the slash within the key stay.
  const typed = { ...config, server: 'RTMP://host/live//', streamKey: ' //se/cret', outputId: ' render1 ' };
  assert.deepEqual(normalizeRtmpConfig(typed), { ...config, server: 'RTMP://host/live' });
});

test('ffmpeg’s words reach the operator without server and key', () => {
  const tail = [
    'rtmp://host/live/se/cret: Connection refused by rtmp://host/live',
    'conversion failed for se/cret',
    'Thread message queue blocking; connection',
  ].join('\r\n');
  // The first line names the whole endpoint and the server alone, and each gets its own
  // placeholder. The server is a part of the endpoint, so replacing it first would leave the key's
  // part of the path standing.
  assert.equal(encoderFailure(config, tail, 1), '[RTMP endpoint]: Connection refused by [RTMP server]');
  assert.equal(encoderFailure(config, 'se/cret not found', 1), '[stream key] not found');
  assert.match(encoderFailure(config, '', 251), /accepted and then closed/);
  // A line of progress is no reason for an end, so without an exit code the general sentence is
  // left.
  assert.equal(encoderFailure(config, 'frame= 1', null), 'RTMP encoder stopped.');
});

test('colour that is multiplied by alpha already is not multiplied again', () => {
  // The position of -vf is looked up in the arguments without options, so this works as long as no
  // option moves it.
  const filter = (options: object) =>
    buildFfmpegArgs(config, null, options)[buildFfmpegArgs(config, null).indexOf('-vf') + 1];
  assert.equal(filter({}), 'premultiply=inplace=1,format=nv12,setsar=1');
  assert.equal(filter({ premultiplied: true }), 'format=nv12,setsar=1');
  // UYVY pictures carry no alpha, so there is nothing to multiply by.
  assert.equal(filter({ inputPixelFormat: 'uyvy422' }), 'format=nv12,setsar=1');
});

test('the tunnel speaks only to a server whose certificate verifies', async () => {
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const request = ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '2'];
  // The certificate is signed by its own key, so no authority vouches for it and its verification
  // has to fail.
  execFileSync('openssl', [...request, '-subj', '/CN=localhost', '-keyout', key, '-out', cert], { stdio: 'ignore' });
  const reached: unknown[] = [];
  // A socket lands in this list when its TLS handshake is done on the server's side; the test
  // wants the list to stay empty.
  const server = createServer({ key: readFileSync(key), cert: readFileSync(cert) }, (socket) => reached.push(socket));
  server.on('tlsClientError', () => {});
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const warnings: string[] = [];
  const warn = (_: string, details: unknown) => warnings.push((details as { code: string }).code);
  const tunnel = await TlsTunnel.open({ ...config, server: `rtmps://localhost:${port}/app/?a=b` }, { warn });
  const { endpoint, ...said } = tunnel.transport;
  assert.deepEqual(said, { rtmpTcurl: `rtmps://localhost:${port}/app/?a=b`, rtmpApp: 'app', rtmpPlaypath: 'se/cret' });
  // The local endpoint keeps the app and moves the query behind the key: /app/?a=b with se/cret
  // becomes /app/se/cret?a=b.
  assert.match(endpoint, /^rtmp:\/\/127\.0\.0\.1:\d+\/app\/se\/cret\?a=b$/);
  const client = connect(Number(new URL(endpoint).port), '127.0.0.1');
  client.write('handshake');
  // The tunnel must hang up on its local client once the server fails verification; otherwise this
  // would wait forever.
  await once(client, 'close');
  assert.deepEqual([warnings, reached], [['DEPTH_ZERO_SELF_SIGNED_CERT'], []]);
  assert.match(tunnel.failure!, /certificate is not trusted/);
  tunnel.close();
  server.close();
});

/**
 * The existence of this file is the message to the script, which looks every 20 ms and deletes it
 * before it acts, so that one sign sets off one act.
 */
const sign = join(folder, 'sign');
/** What a script of `fakeFfmpeg` does `whenTold` happens now. */
const tellFfmpeg = () => writeFileSync(sign, '');

/** Takes pictures and sound like ffmpeg, and lives as its script says. */
function fakeFfmpeg(script: string): string {
  // The script counts the pictures that arrive on its standard input in taken[0] and the sound
  // from descriptor 3 in taken[1]. Tests let it write progress to descriptor 4 and complaints to
  // descriptor 2. The ending .cjs makes require available.
  const path = join(folder, `ffmpeg-${Math.random()}.cjs`);
  // A stream of the file system would keep it from ending for as long as no sound comes.
  const pipes = `const fs = require('node:fs'); const taken = [0, 0];
    process.stdin.on('data', (data) => (taken[0] += data.length));
    new (require('node:net').Socket)({ fd: 3 }).on('data', (data) => (taken[1] += data.length));
    const whenTold = (act) => {
      if (!fs.existsSync('${sign}')) return void setTimeout(whenTold, 20, act);
      fs.rmSync('${sign}');
      act();
    };`;
  // The first line names the running Node, so the script can be started by its path like a real
  // ffmpeg, which also takes the executable bit set below.
  writeFileSync(path, `#!${process.execPath}\n${pipes}\n${script}`);
  chmodSync(path, 0o755);
  return path;
}

/**
 * Signal 0 delivers nothing and merely asks whether the process exists; once it doesn't, kill
 * throws, and that ends the loop.
 */
async function ended(pid: number): Promise<void> {
  try {
    for (;;) {
      process.kill(pid, 0);
      await pause(20);
    }
  } catch {
    // there is no such process any more
  }
}

let engine: NdiService;
before(() => neverGiveUp({ mock }, READY_TIMEOUT_MS));
afterEach(() => engine?.stop());

/**
 * Starts an engine and prepares a service, but leaves the start of the broadcast to the test. The
 * helper launcher is what sends the encoder through the bridge instead of feeding it from this
 * process.
 */
async function broadcast(script: string) {
  const platform = syntheticPlatform();
  engine = new NdiService(platform, { logger: {}, width: 64, height: 36, ndiModuleName: 'loopback-ndi' });
  await engine.start({ serverBaseUrl: 'http://127.0.0.1:9156', renderToken: 'token' });
  const logged: unknown[] = [];
  const log = (...line: unknown[]) => void logged.push(line);
  const service = new RtmpBroadcastService({
    ndiService: engine,
    ffmpegPath: fakeFfmpeg(script),
    helperLauncher: platform.startHelper,
    ndiModulePath: 'loopback-ndi',
    logger: { info: log, warn: log, error: log },
  });
  const states: string[] = [];
  // The service repeats its status with the progress it hears, so states that follow themselves
  // are left out and the list shows changes alone.
  service.on('status', ({ state }) => state !== states.at(-1) && states.push(state));
  // The present status is looked at first, since the state may have come before the test asked and
  // would then not be announced again.
  const reached = async (state: string): Promise<RtmpBroadcastStatus> => {
    if (service.getStatus().state === state) return service.getStatus();
    for await (const [status] of on(service, 'status')) if (status.state === state) return status;
    throw new Error('No further status');
  };
  const bridge = () => platform.helpers.find(({ spawnargs }) => spawnargs.some((part) => part.includes('rtmp-ndi')));
  return { service, bridge, states, reached, logged };
}

test('a broadcast goes live, ends in an error that tells no secret, and connects again', async () => {
  // Progress waits until real media has come through: ten pictures of 64 × 36 pixels at two bytes,
  // 46,080 bytes, and 76,800 bytes of sound. The complaint begins with the last argument, which is
  // the endpoint with the key in it.
  const { service, states, reached, logged } = await broadcast(`
    const ask = setInterval(() => {
      if (taken[0] < 64 * 36 * 2 * 10 || taken[1] < 10 * 7680) return;
      clearInterval(ask);
      fs.writeSync(4, 'out_time_us=200000\\nprogress=continue\\n');
      whenTold(() => { fs.writeSync(2, process.argv.at(-1) + ': Broken pipe\\n'); process.exit(1); });
    }, 10);`);
  await service.start(config);
  await assert.rejects(service.start(config), { code: 'RTMP_ALREADY_CONNECTED' });
  assert.ok((await reached('live')).startedAt);
  tellFfmpeg();
  const { error, message } = await reached('error');
  assert.deepEqual([error?.code, message], ['RTMP_ENCODER_EXITED', '[RTMP endpoint]: Broken pipe']);
  // Empty input suffices here, because the first start left its settings in the service.
  await service.start({});
  await reached('live');
  await service.stop();
  assert.deepEqual(states, ['connecting', 'live', 'error', 'connecting', 'live', 'stopping', 'disconnected']);
  // Half the key is searched for, so that a leak shows even where the key was cut at its slash.
  assert.ok(!JSON.stringify([logged, service.getStatus()]).includes('cret'));
});

/** With mocked timers nothing else does while a test waits for its stream. */
function holdProcess(t: TestContext): void {
  // This has to be made before a test mocks setInterval, or it would be a mocked timer too and
  // hold nothing.
  const hold = setInterval(() => {}, 1000);
  t.after(() => hold.unref());
}

test('a stream whose server is gone has ended at once, though ffmpeg waits for the rest of its pictures', async () => {
  // The script doesn't exit after its complaint but waits for the end of its input. So the error
  // can arrive only if somebody reads the complaint and closes that input or ends the process.
  const { service, reached } = await broadcast(`
    fs.writeSync(4, 'out_time_us=200000\\nprogress=continue\\n');
    process.stdin.on('end', () => process.exit(1));
    whenTold(() => fs.writeSync(2, 'av_interleaved_write_frame(): Connection reset by peer\\n'));`);
  await service.start(config);
  await reached('live');
  tellFfmpeg();
  assert.equal((await reached('error')).error?.code, 'RTMP_ENCODER_EXITED');
});

test('a server that takes nothing more is told after three seconds, and ends the stream after twenty', async (t) => {
  const encoder = join(folder, 'encoder.pid');
  // Progress keeps coming ten times a second, but its time stands still at 200000. That separates
  // a server that takes nothing from an encoder that says nothing; the sign moves the time on to
  // 400000 once.
  const { service, reached } = await broadcast(`
    fs.writeFileSync('${encoder}', String(process.pid));
    const take = (time) => fs.writeSync(4, 'out_time_us=' + time + '\\nprogress=continue\\n');
    take(200000);
    setInterval(() => take(200000), 100);
    whenTold(() => take(400000));`);
  holdProcess(t);
  t.mock.timers.enable({ apis: ['setInterval'] });
  await service.start(config);
  await reached('live');
  // Two mocked seconds are below the limit of three, so the operator hears nothing yet.
  t.mock.timers.tick(2000);
  assert.equal(service.getStatus().message, 'Live');
  t.mock.timers.tick(1000);
  assert.match(service.getStatus().message, /taken nothing for 3 seconds/);
  tellFfmpeg();
  // A status with the old message may still arrive first, so the test waits for the message and
  // not for the next event.
  while (service.getStatus().message !== 'Live') await once(service, 'status');
  // The progress has set the count back to zero, so nineteen more seconds are bearable and the
  // twentieth ends the stream.
  t.mock.timers.tick(19_000);
  assert.equal(service.getStatus().state, 'live');
  t.mock.timers.tick(1000);
  assert.deepEqual([service.getStatus().state, service.getStatus().error?.code], ['error', 'RTMP_SERVER_SILENT']);
  // The error alone isn't enough: the encoder's process has to be gone as well.
  await ended(Number(readFileSync(encoder)));
});

test('a server that accepts the stream and never takes anything ends its start after twenty seconds', async (t) => {
  // With an empty script the fake takes its media and reports no progress.
  const { service } = await broadcast('');
  holdProcess(t);
  t.mock.timers.enable({ apis: ['setInterval'] });
  await service.start(config);
  t.mock.timers.tick(19_000);
  // While connecting, the silence isn't told after three seconds as it is on a live stream.
  assert.equal(service.getStatus().message, 'Connecting…');
  t.mock.timers.tick(1000);
  assert.deepEqual([service.getStatus().state, service.getStatus().error?.code], ['error', 'RTMP_CONNECT_TIMEOUT']);
});

test('a secure stream that fails says what is wrong with the server, and names no address of the tunnel', async () => {
  // The last argument holds the tunnel's local address. The script connects there and fails when
  // the tunnel hangs up, with words that say nothing about the server.
  const { service, reached } = await broadcast(`
    const { hostname, port } = new URL(process.argv.at(-1));
    require('node:net').connect(port, hostname).on('close', () => {
      fs.writeSync(2, process.argv.at(-1) + ': Input/output error\\n');
      process.exit(1);
    });`);
  // Nothing is expected to listen on port 1, so the tunnel's own reason must win over the words of
  // the encoder.
  await service.start({ ...config, server: 'rtmps://127.0.0.1:1/live' });
  assert.equal((await reached('error')).message, 'The server refuses connections.');

  // This server accepts and closes at once, so TLS never comes about.
  const server = createPlainServer((socket) => socket.end()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  await service.start({ ...config, server: `rtmps://127.0.0.1:${(server.address() as AddressInfo).port}/live` });
  assert.doesNotMatch((await reached('error')).message, /127\.0\.0\.1/);
  server.close();
});

test('an encoder whose bridge crashed ends too, also when a server holds it', async () => {
  const encoder = join(folder, 'held.pid');
  // The interval keeps the script alive after its input has ended, like an encoder that hangs on
  // its server.
  const { service, bridge, reached } = await broadcast(`
    fs.writeFileSync('${encoder}', String(process.pid));
    setInterval(() => {}, 1000);`);
  await service.start(config);
  // The file with the process id shows that the encoder runs; killing the bridge earlier would
  // test nothing.
  while (!existsSync(encoder)) await pause(20);
  // SIGKILL can't be caught, so the bridge gets no chance to end its encoder itself.
  bridge()!.kill('SIGKILL');
  await reached('error');
  await ended(Number(readFileSync(encoder)));
});

test('a stop during the start cancels it', async () => {
  const { service } = await broadcast('');
  const starting = service.start(config);
  // The first status is the one that says connecting, so the stop falls into the middle of the
  // start.
  await once(service, 'status');
  assert.equal((await service.stop()).state, 'disconnected');
  assert.equal((await starting).state, 'disconnected');
  // One more turn of the event loop gives late events of the cancelled start a chance to spoil the
  // state.
  await new Promise(setImmediate);
  assert.equal(service.getStatus().state, 'disconnected');
});
