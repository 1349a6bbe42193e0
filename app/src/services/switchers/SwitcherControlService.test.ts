/*
 * Runs SwitcherControlService against a simulated ATEM whose received list shows which commands
 * reached it, and in what order. The tests share that device, the service and connection id 1, so
 * each begins with the link and the picture that the one before left. They cover losing and
 * finding the switcher, closing during an attempt, building layouts off air and reading addresses.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type AtemStandIn, startAtem } from '../../../../tests/support/devices/atem.ts';
import { normalizeAtemAddress, SwitcherControlService } from './SwitcherControlService.ts';

let atem: AtemStandIn;
const switchers = new SwitcherControlService();
const impatient = new SwitcherControlService(300);
const connection = () => ({ id: 1, url: atem.address });
before(async () => {
  atem = await startAtem();
});
after(() => {
  switchers.close();
  atem.close();
});

const EVENTS = ['exit', 'SIGINT', 'SIGTERM', 'SIGHUP', 'SIGUSR1', 'uncaughtException', 'unhandledRejection', 'message'];
const listeners = () => EVENTS.map((event) => process.listenerCount(event));

test('a switcher that was away is found again, and the process ends as it did before', async () => {
  await import('atem-connection');
  // Counted after the import, so that listeners added by merely loading the package belong to the
  // starting point.
  const before = listeners();
  atem.isOff = true;
  await assert.rejects(impatient.getAtemClient(connection()), /ATEM connection timed out \(127\./);
  atem.isOff = false;
  const [client, same] = await Promise.all([
    switchers.getAtemClient(connection()),
    switchers.getAtemClient(connection()),
  ]);
  assert.equal(client, same);
  assert.deepEqual(listeners(), before);

  atem.isOff = true;
  await assert.rejects(switchers.routeAtemInput(connection(), '2'), /doesn't answer any more/);
  await assert.rejects(switchers.getAtemCapabilities(connection()), /doesn't answer any more/);
  atem.isOff = false;
  // Both cuts wait for the link to return. Input 2 was asked for last, so input 3 is overtaken
  // before anything is sent for it.
  const cuts = ['3', '2'].map((input) => switchers.routeAtemInput(connection(), input));
  assert.deepEqual(
    (await Promise.all(cuts)).map(({ overtaken }) => overtaken),
    [true, undefined],
  );
  assert.deepEqual(atem.received, ['program 2']);
  await assert.rejects(switchers.routeAtemInput(connection(), '1000'), /ATEM input 1000 is not available/);
});

test('an attempt that was closed meanwhile leaves nothing behind', async () => {
  switchers.closeConnection(1);
  const closed = switchers.getAtemClient(connection());
  switchers.closeConnection(1);
  // The new attempt is registered under id 1 before the rejection of the old one is handled. That
  // late clean-up must not remove the new client, which the last assertion would notice.
  const next = switchers.getAtemClient(connection());
  await assert.rejects(closed, /was closed/);
  assert.equal(await switchers.getAtemClient(connection()), await next);
});

test('two boxes are built on a SuperSource that nobody sees, and only then shown', async () => {
  atem.received.length = 0;
  const request = {
    layout: 'halves',
    destination: 'preview',
    sources: { input1: '2', input2: '3' },
    background: '1000',
  };
  const answer = await switchers.executeAtemLayout(connection(), request);
  assert.deepEqual([answer.type, answer.layout, answer.destination], ['atem-layout', 'halves', 'preview']);
  assert.deepEqual(atem.received, [
    ...['box 0 off', 'box 1 off', 'box 2 off', 'box 3 off', 'art 1000', 'border off'],
    'box 0 source=3 x=800 y=0 size=1000 crop=0,0,8000,8000',
    'box 1 source=2 x=-800 y=0 size=1000 crop=0,0,8000,8000',
    'preview 6000',
  ]);
  await assert.rejects(
    switchers.executeAtemLayout(connection(), { ...request, background: '77', sourceLabels: { background: 'Loft' } }),
    /Loft — unavailable for this ATEM layout/,
  );
  // The first command of the second layout puts input 6000 on air, so the check before a following
  // command stops the work. The first layout left nine entries and a complete second one would add
  // nine more, well past the limit of 15.
  atem.events.once('command', () => atem.cut(6000));
  await assert.rejects(switchers.executeAtemLayout(connection(), request), /went on air/);
  assert.ok(atem.received.length < 15);
  // Takes 6000 off Program again; without this the next layout would find no free output.
  await switchers.routeAtemInput(connection(), '1');
  await switchers.executeAtemLayout(connection(), { ...request, destination: 'program' });
  const sent = atem.received.length;
  await assert.rejects(
    switchers.executeAtemLayout(connection(), request),
    /All available SuperSource outputs are live/,
  );
  // The refusal comes before the first command, so the live picture stays untouched.
  assert.equal(atem.received.length, sent);
});

test('an address is a host, however it was written', () => {
  const written = ['udp://10.0.0.5:99', '10.0.0.5:99', '[10.0.0.5]', ' 10.0.0.5/setup '];
  assert.deepEqual(new Set(written.map(normalizeAtemAddress)), new Set(['10.0.0.5']));
  assert.throws(() => normalizeAtemAddress(' '), /ATEM IP address is required/);
});
