/*
 * Feeds made-up connections to a server that never listens, and checks the limit for one address,
 * the limit for all together, and the exemption of the computer itself.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { Server } from 'node:net';
import { test } from 'node:test';
import { limitConnections } from './limitConnections.ts';

/**
 * Has just what the limiter touches: an address, `destroy` and a `close` event, which comes at
 * once here, so places are free again without waiting.
 */
class Connection extends EventEmitter {
  destroyed = false;
  constructor(readonly remoteAddress: string) {
    super();
  }
  destroy(): void {
    this.destroyed = true;
    this.emit('close');
  }
}

test('a computer that opens too many connections gets no more, others and the operator do', () => {
  const server = new Server();
  limitConnections(server);
  const connect = (address: string, times = 1) =>
    Array.from({ length: times }, () => {
      const connection = new Connection(address);
      server.emit('connection', connection);
      return connection;
    });
  const taken = (connections: Connection[]) => connections.filter(({ destroyed }) => !destroyed).length;

  const crowd = connect('192.0.2.1', 150);
  assert.equal(taken(crowd), 100);
  assert.equal(taken(connect('192.0.2.2')), 1);
  for (const connection of crowd) connection.destroy();
  assert.equal(taken(connect('192.0.2.1', 150)), 100);

  // 101 are open already; eight computers bring that to 901, the ninth gets 99 in, and the total
  // stands at 1000.
  for (let computer = 3; computer < 50; computer += 1) connect(`192.0.2.${computer}`, 100);
  assert.equal(taken(connect('192.0.2.60')), 0);
  assert.equal(taken(connect('127.0.0.1', 500)), 500);
});
