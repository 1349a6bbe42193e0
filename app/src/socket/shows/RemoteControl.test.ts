/*
 * Exercises RemoteControl against a fake hub, in which emitting to a controller only records the
 * call id and its acknowledgement. A test then plays the controller's part by hand: it
 * acknowledges an order, refuses it, disconnects, or lets time pass. What a controller was last
 * used for choosing lives on its socket's data, so each test connects anew.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { describe, it } from 'node:test';
import type { HubServer, HubSocket } from '../hubState.ts';
import { RemoteControl } from './RemoteControl.ts';

const ROOM = 'user_7';
const failed = (statusCode: number) => (error: { statusCode?: number }) => error.statusCode === statusCode;

/** Controllers of one account by their names, which connected in this order. */
function connect<Name extends string>(...names: Name[]) {
  const sockets = new Map<string, HubSocket>();
  // The key has to equal what deskRoom makes of ROOM, or obeying finds no controller.
  const adapter = { rooms: new Map([[`desk_${ROOM}`, new Set(names)]]) };
  const remote = new RemoteControl({ of: () => ({ adapter, sockets }) } as unknown as HubServer);
  const orders: { call: string; answer: (why?: string) => void }[] = [];
  const desks = {} as Record<Name, HubSocket>;
  for (const name of names) {
    const emit = (_event: string, _payload: object, call: string, answer: () => void) => orders.push({ call, answer });
    desks[name] = { id: name, data: {}, conn: new EventEmitter(), emit } as unknown as HubSocket;
    sockets.set(name, desks[name]);
  }
  return { remote, desks, orders, obeying: () => remote.obeying(ROOM)?.id };
}

describe('a caller from outside', () => {
  // Idle milliseconds: 50 beats 9000, as it gives the later usedAt. Null becomes the lowest time,
  // so it loses even to 9000, and two nulls tie and keep the order of connecting. With undefined,
  // used is not called, and a controller without usedAt is passed over.
  const cases: [name: string, first: number | null | undefined, second: number | null | undefined, obeys?: string][] = [
    ['used last', 9000, 50, 'second'],
    ['not one that was opened or loaded since', 9000, null, 'first'],
    ['the first one, while none was touched', null, null, 'first'],
    ['not one that is still being loaded', undefined, null, 'second'],
    ['none', undefined, undefined],
  ];
  for (const [name, first, second, obeys] of cases) {
    it(`is obeyed by one controller: ${name}`, () => {
      const { remote, desks, obeying } = connect('first', 'second');
      if (first !== undefined) remote.used(desks.first, first);
      if (second !== undefined) remote.used(desks.second, second);
      assert.equal(obeying(), obeys);
    });
  }

  it('is told when it is done, why it could not be, or that nobody is there', async () => {
    const { remote, desks, orders } = connect('desk');
    const order = (desk?: HubSocket) => remote.order(desk, 'control:play', {});
    // Each order emits before its first await, so all three acknowledgements are recorded by the
    // next line.
    const [done, refused, closed] = [order(desks.desk), order(desks.desk), order(desks.desk)];
    orders[0]!.answer();
    orders[1]!.answer('Select a row');
    await done;
    await assert.rejects(refused, { message: 'Select a row', statusCode: 409 });
    // Only the third call is still pending, so the disconnect fails that one alone.
    remote.handleDisconnect(desks.desk);
    await assert.rejects(closed, failed(503));
    await assert.rejects(order(), failed(503));
  });

  it('hears of what went on air, although the controller died before it said so', async () => {
    const { remote, desks, orders } = connect('desk');
    const order = remote.order(desks.desk, 'control:play', {});
    assert.ok(remote.isAwaited(orders[0]!.call));
    // This only marks the call; the promise settles when the disconnect ends it, and the mark then
    // drops the 503.
    remote.done(orders[0]!.call);
    remote.handleDisconnect(desks.desk);
    await order;
  });

  it('has another controller once one was silent, which does nothing of it later and is heard again', async ({
    mock,
  }) => {
    // Has to come before the order, whose patience timer is to be a mocked one.
    mock.timers.enable({ apis: ['setTimeout'] });
    const { remote, desks, orders, obeying } = connect('asleep', 'other');
    remote.used(desks.asleep, 0);
    remote.used(desks.other, null);
    const order = remote.order(desks.asleep, 'control:play', {});
    mock.timers.tick(3000);
    await assert.rejects(order, failed(503));
    assert.ok(!remote.isAwaited(orders[0]!.call));
    assert.equal(obeying(), 'other');
    // Any packet lifts the silence. Its usedAt was kept, so it again outranks the untouched one.
    desks.asleep.conn.emit('packet');
    assert.equal(obeying(), 'asleep');
  });
});
