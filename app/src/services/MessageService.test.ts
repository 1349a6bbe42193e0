/*
 * Drives MessageService past its two memory budgets and reads back which histories are left. The
 * user repository is a stub that finds a user for whatever id is asked, so team messages go
 * through. LONG stays just below the limit of one message, so that ten of them fill a sender's
 * room.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UserRepository } from '../repositories/UserRepository.ts';
import { MessageService } from './MessageService.ts';

const users = { findById: (id: number) => ({ id, name: '' }) } as unknown as UserRepository;
const LONG = 'x'.repeat(99_000);

test('who sends much loses his own oldest messages, and nobody else any', () => {
  const messages = new MessageService(users);
  messages.sendMessage(1, 2, 'first', 'ann');
  messages.sendMessage(2, 1, 'answer', 'ben');
  for (let number = 0; number < 30; number += 1) messages.sendMessage(1, 3 + number, LONG, 'ann');
  const left = Array.from({ length: 30 }, (_, number) => messages.getHistory(1, 3 + number).length);
  // Ten messages of about 99,600, overhead included, fit into 1,000,000, so the first twenty of
  // the thirty are gone.
  assert.deepEqual(left, [...Array(20).fill(0), ...Array(10).fill(1)]);
  assert.deepEqual(
    messages.getHistory(1, 2).map(({ text }) => text),
    ['answer'],
  );
});

test('all together never fill the memory, and what was cleared takes no room', () => {
  const messages = new MessageService(users);
  const all = Array.from({ length: 120 }, (_, sender) => sender);
  const told = (sender: number) => messages.getTeamHistory(sender).length;
  for (const sender of all) {
    for (let turn = 0; turn < 10; turn += 1) messages.sendTeamMessage(sender, sender, LONG, 'x');
    if (sender === 50) messages.clearTeamHistory(50);
  }
  const kept = all.map(told);
  assert.ok(kept.reduce((sum, count) => sum + count, 0) > 990);
  // About 1,003 of the 1,190 messages that the clearing leaves fit, so 187 go, oldest first:
  // senders 0 to 17 lose all ten.
  assert.deepEqual([kept[0], kept[17], kept[50], kept[60], kept[119]], [0, 0, 0, 10, 10]);
});
