/*
 * Reads and changes the server's settings for copies and puts each answer into the `copies` store.
 * Both calls take turns on one road, and `setSpace` needs a space that is already in the store.
 */
import type { CopySettings, CopySpaceAnswer } from '../../../../shared/mediaCopies.ts';
import { get, put } from '../../../shared/api.ts';
import { inOrder } from '../../../shared/inOrder.ts';
import { attempt } from '../../../shared/notices.ts';
import { copies } from './copies.ts';

const SPACE = '/api/tricaster-connections/record-cache';
const keepSpace = ({ success: _, ...space }: CopySpaceAnswer) => {
  copies.set({ space });
  return space;
};

/** Both settings are stored each time: a change builds on what came of the one before. */
const road = inOrder();

export const readSpace = () =>
  road(() => attempt('The copies could not be read', () => get<CopySpaceAnswer>(SPACE).then(keepSpace)));

export const setSpace = (change: Partial<CopySettings>) =>
  road(() => {
    // Read within its turn, not at the call: once a limit of 50 is stored, a `vpnMode` change
    // queued behind it sends that 50 along.
    const { limitGiB, vpnMode } = copies.get().space!;
    const settings: CopySettings = { limitGiB, vpnMode, ...change };
    return attempt('The setting was not stored', () => put<CopySpaceAnswer>(SPACE, settings).then(keepSpace));
  });
