/*
 * Switches the room for subtitles on or off and sets its height. The switch reads the look in the
 * desk store, the height comes from its own request, and both are posted through `store`, which
 * then reads both again.
 */
import { post } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { AIR_KEYS } from '../../model/keys.ts';
import { Segments } from '../../parts/FieldLine.tsx';
import { TextField } from '../../parts/TextField.tsx';
import { desk } from '../../state/desk.ts';
import { loadLook } from '../../state/look.ts';

/** Moves graphics at the lower edge up, so that subtitles stay readable. */
export function Subtitles() {
  // There is no flag of its own for this: any lift above 0 counts as subtitles.
  const on = desk.use((state) => state.look.lift > 0);
  const [room, reload] = useLoaded<{ offset: number }>('/api/settings/subtitle-offset');
  if (!room) return null;
  // A failed post ends with undefined and reloads nothing. After a success the look and the height
  // are fetched together, since either setting can bear on both, and the promise settles only when
  // both are in.
  const store = async (path: string, body: object) => {
    const isSet = Boolean(await attempt('The subtitles were not set', () => post(path, body)));
    return isSet ? Promise.all([loadLook(), reload()]) : undefined;
  };
  return (
    <>
      <div className="line">
        <span className="label">This show has</span>
        <Segments
          value={on}
          choices={[
            { value: false, label: 'No subtitles' },
            { value: true, label: 'Subtitles' },
          ]}
          set={(value) => store('/api/settings/subtitles', { value: { on: value } })}
        />
      </div>
      <div className="line">
        <span className="label">Their height</span>
        <TextField
          className="input short"
          label="Height of the subtitles"
          value={String(room.offset)}
          save={(text) => store('/api/settings/subtitle-offset', { offset: Number(text) })}
        />
        <small>pixels, 70 to 300</small>
      </div>
      <p>Graphics at the lower edge move up by this. Those on air move with {AIR_KEYS.send}.</p>
    </>
  );
}
