import { useEffect, useState } from 'react';
import { AskingButton } from '../shared/parts/AskingButton.tsx';
import { findOpenedBefore, openAnew, openEdited, type Planned } from './savedRundowns.ts';
import { isOnAir } from './state.ts';

interface Props {
  rundown: Planned;
  /** What the schedule has it as. */
  as: 'booked' | 'chosen';
  attempt: (run: () => Promise<unknown>, done: string) => Promise<void>;
}

/** A rundown that was opened before has been edited since, perhaps: both can be had. */
export function OpenKeys({ rundown, as, attempt }: Props) {
  const [before, setBefore] = useState<string | null>(null);
  const { key } = rundown;
  useEffect(() => void findOpenedBefore(key).then(setBefore, () => setBefore(null)), [key]);
  const open = (run: () => Promise<unknown>) => attempt(run, 'It is open in the controller');
  const asking = { className: 'button', asks: isOnAir, question: 'On air: open it for everybody' };
  return (
    <>
      {before && (
        <AskingButton {...asking} run={() => open(() => openEdited(before))}>
          Open as edited
        </AskingButton>
      )}
      <AskingButton
        {...asking}
        disabled={!rundown.playlist.length}
        run={() => open(async () => setBefore(await openAnew(rundown)))}
      >
        {before ? `Open as ${as}` : 'Open in controller'}
      </AskingButton>
    </>
  );
}
