import type { CopySettings, CopySpaceAnswer } from '../../../../shared/mediaCopies.ts';
import { get, put } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { copies } from './copies.ts';

const SPACE = '/api/tricaster-connections/record-cache';
const keepSpace = ({ success: _, ...space }: CopySpaceAnswer) => {
  copies.set({ space });
  return space;
};

export const readSpace = () =>
  attempt('The copies could not be read', () => get<CopySpaceAnswer>(SPACE).then(keepSpace));
export const setSpace = (settings: CopySettings) =>
  attempt('The setting was not stored', () => put<CopySpaceAnswer>(SPACE, settings).then(keepSpace));
