/*
 * Replaces the computer's network list with two made-up addresses and checks which texts
 * `isOwnAddress` accepts.
 */
import assert from 'node:assert/strict';
import { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import { test } from 'node:test';
import { isOwnAddress } from './ownAddress.ts';

test('a computer knows its addresses, public ones too, however they are written', () => {
  const found = os.networkInterfaces;
  const uplink = ['203.0.113.7', 'fe80::7'].map((address) => ({ address }) as os.NetworkInterfaceInfo);
  os.networkInterfaces = () => ({ uplink });
  // Carries the replacement over to named imports of `node:os`. It has to come before the first
  // check, whose list is kept for a second.
  syncBuiltinESMExports();
  try {
    const own = ['127.5.5.5', '::1', '::ffff:7f00:1', '0.0.0.0', '::'];
    // In hexadecimal, `cb00:7107` is 203.0.113.7.
    const ofNetworks = ['203.0.113.7', '::ffff:203.0.113.7', '::ffff:cb00:7107', 'fe80::7%uplink'];
    const others = ['203.0.113.8', '93.184.215.14', '2606:2800::1', 'localhost', ''];
    assert.deepEqual([...own, ...ofNetworks, ...others].filter(isOwnAddress), [...own, ...ofNetworks]);
  } finally {
    os.networkInterfaces = found;
    syncBuiltinESMExports();
  }
});
