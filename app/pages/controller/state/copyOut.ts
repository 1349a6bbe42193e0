import { copyText } from '../../shared/desktop.ts';
import { attempt, note } from '../../shared/notices.ts';

/** Puts a text where the operator can paste it from. */
export const copyOut = (text: string | (() => Promise<string> | string)) =>
  attempt('Nothing was copied', async () => {
    await copyText(typeof text === 'string' ? text : await text());
    note('Copied');
  });
