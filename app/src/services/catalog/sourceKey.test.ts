/*
 * Checks which spellings of an address give a source the same key, and which sources must stay
 * apart.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sourceKeyForConnection } from './sourceKey.ts';

/**
 * The owner is 7 throughout; the id matters to record libraries alone.
 */
const keyOf = (source_type: string, url: string, id = 1) => sourceKeyForConnection({ id, url, source_type }, 7);

test('a source is the same one however its address is written, and no other', () => {
  // In the first pair the URL parser drops port 80 as the default of http, and a TriCaster's path
  // is ignored.
  const same: [string, string, string][] = [
    ['tricaster', 'http://Studio:80/a?b', 'http://studio/'],
    ['tricaster', 'studio:5951', 'HTTP://STUDIO:5951'],
    ['media_server', 'http://10.0.0.1:9156/', 'http://10.0.0.1:9156'],
    ['local_folder', 'C:\\Media\\', 'c:/media'],
  ];
  for (const [type, one, other] of same) assert.equal(keyOf(type, one), keyOf(type, other), one);
  const others: [string, string, string][] = [
    ['tricaster', 'studio:5951', 'gallery:5951'],
    ['media_server', 'http://10.0.0.1/a', 'http://10.0.0.1/b'],
    ['local_folder', '/media', '/media/more'],
  ];
  for (const [type, one, other] of others) assert.notEqual(keyOf(type, one), keyOf(type, other), one);
  const library = ['record_library', 'https://10.0.0.2'] as const;
  // One address under two connection ids gives two keys, and id 0 counts as missing.
  assert.notEqual(keyOf(...library, 1), keyOf(...library, 2));
  assert.throws(() => keyOf(...library, 0), /owner and connection are required/);
});
