import { useEffect, useState } from 'react';
import { ask } from './opened.ts';
import { findOpenedBefore, openAnew, openEdited, type Planned } from './savedRundowns.ts';
import { isUnderWay } from './state.ts';

interface Props {
  rundown: Planned;
  /** What people call it here. */
  name: string;
  /** What the schedule has it as. */
  as: 'booked' | 'chosen';
  attempt: (run: () => Promise<unknown>, done: string) => Promise<void>;
}

/** A rundown that was opened before has been edited since, perhaps: both can be had. */
export function OpenKeys({ rundown, name, as, attempt }: Props) {
  /** Undefined until it is known: what was edited would be opened without that. */
  const [before, setBefore] = useState<string | null>();
  const { key, playlist } = rundown;
  useEffect(() => void findOpenedBefore(key).then(setBefore, () => setBefore(null)), [key]);
  const open = (run: () => Promise<unknown>) => {
    const act = () => void attempt(run, 'It is open in the controller');
    if (isUnderWay()) ask({ says: `A show is under way. “${name}” opens for everybody.`, act: 'Open it', run: act });
    else act();
  };
  return (
    <>
      {before && (
        <button type="button" className="button" onClick={() => open(() => openEdited(before))}>
          Open as edited
        </button>
      )}
      <button
        type="button"
        className="button"
        disabled={before === undefined || !playlist.length}
        onClick={() => open(async () => setBefore(await openAnew(rundown)))}
      >
        {before ? `Open as ${as}` : 'Open in controller'}
      </button>
    </>
  );
}
