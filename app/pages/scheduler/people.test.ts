/*
 * Checks that text survives the way to roles and back, with repeated roles, a missing name and a
 * second colon.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { linesOf, rolesOf } from './people.ts';

it('everybody who was entered is kept, also where several do the same', () => {
  const text = 'Camera: Ada\nCamera: Bea\nCamera: Cleo\nDirector: Dora\nEve\nLight: 18:00: Finn';
  assert.equal(linesOf(rolesOf(text)), text);
  assert.deepEqual(rolesOf('Director:Dora\n\n Camera : Ada'), { Director: 'Dora', Camera: 'Ada' });
});
