import { wordsOf } from '../../../../pages/shared/api.ts';
import { type Loose, unwrapArray } from './reading.ts';
import { API, request } from './request.ts';

/** Shows a list that the answer has under one of these names; where it can't be had, an empty one and the reason. */
export async function loadList(
  route: string,
  names: string[],
  show: (entries: Loose[], error?: string) => void,
): Promise<boolean> {
  try {
    show(unwrapArray(await request(`${API}/${route}`), names));
    return true;
  } catch (error) {
    show([], wordsOf(error));
    return false;
  }
}
