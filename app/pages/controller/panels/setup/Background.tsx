/*
 * Lets the operator choose what outputs show beneath the graphics, for their own outputs or for
 * those of the team. Settings are loaded from two places, changes gather in a draft laid over the
 * loaded setting, and saving posts the merged whole to the place that fits the scope. The setting
 * is loaded again after each save, refused or not. The camera list comes from the browser, which
 * may first have to ask for permission.
 */
import { useCallback, useEffect, useState } from 'react';
import { get, post } from '../../../shared/api.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { Segments } from '../../parts/FieldLine.tsx';
import { desk } from '../../state/desk.ts';

interface Setting {
  mode: 'transparent' | 'chroma-green' | 'video-input';
  deviceId: string;
  deviceLabel: string;
  renderTarget: '1' | '2' | 'both';
}

interface OfTeam {
  teamMode: Setting;
  hasTeam: boolean;
  teamName: string | null;
}

const OWN = '/api/settings/render-background';
/** The team's outputs are on the hosted service. */
const TEAM = '/api/hosted/settings/render-background';

/** What lies under the graphics on an output. */
export function Background() {
  const [own, reload] = useLoaded<{ individualMode: Setting }>(OWN);
  const [team, reloadTeam] = useTeam();
  const [scope, setScope] = useState<'individual' | 'team'>('individual');
  // Holds the changed fields alone. With a kept renderTarget of 'both' and a draft of { mode:
  // 'chroma-green' }, the setting becomes green on both outputs. An empty draft means there is
  // nothing to store, and the button is off.
  const [draft, setDraft] = useState<Partial<Setting>>({});
  const onAir = desk.use((state) => state.air.size > 0);
  const kept = scope === 'team' ? team?.teamMode : own?.individualMode;
  // Until the setting of this scope has loaded there is nothing to lay the draft over, so nothing
  // is drawn.
  if (!kept) return null;
  const setting = { ...kept, ...draft };
  const set = (patch: Partial<Setting>) => setDraft({ ...draft, ...patch });
  // A camera background without a camera can't be stored.
  const lacksCamera = setting.mode === 'video-input' && !setting.deviceId;

  const save = () =>
    attempt('The background was not stored', async () => {
      // The address and its reload are picked as a pair, so the scope that was written is the one
      // read again.
      const [place, look] = scope === 'team' ? [TEAM, reloadTeam] : [OWN, reload];
      // Also when it is refused, as its operator may work in another team by now.
      await post(place, { ...setting, scope, teamName: team?.teamName }).finally(look);
      // Reached only if the post went through; a refusal leaves the draft as it is. The reload has
      // been waited for by then, so the old setting does not flash up in between.
      setDraft({});
      note('The outputs have the new background');
    });

  // Switching between own outputs and team also empties the draft, so a change begun for one can't
  // be stored for the other.
  return (
    <>
      {team?.hasTeam && (
        <div className="line">
          <span className="label">For</span>
          <Segments
            value={scope}
            choices={[
              { value: 'individual', label: 'My outputs' },
              { value: 'team', label: team.teamName ?? 'The team' },
            ]}
            set={(value) => [setScope(value as typeof scope), setDraft({})]}
          />
        </div>
      )}
      <div className="line">
        <span className="label">Under graphics</span>
        <Segments
          value={setting.mode}
          choices={[
            { value: 'transparent', label: 'Nothing' },
            { value: 'chroma-green', label: 'Green' },
            { value: 'video-input', label: 'A camera' },
          ]}
          set={(mode) => set({ mode: mode as Setting['mode'] })}
        />
      </div>
      {setting.mode === 'video-input' && (
        <div className="line">
          <span className="label">Camera</span>
          <CameraChoice setting={setting} kept={kept} choose={set} />
        </div>
      )}
      <div className="line">
        <span className="label">Output</span>
        <Segments
          value={setting.renderTarget}
          choices={[
            { value: '1', label: '1' },
            { value: '2', label: '2' },
            { value: 'both', label: 'Both' },
          ]}
          set={(renderTarget) => set({ renderTarget: renderTarget as Setting['renderTarget'] })}
        />
      </div>
      <div className="line">
        <button
          type="button"
          className="button go"
          disabled={!Object.keys(draft).length || lacksCamera || onAir}
          onClick={save}
        >
          Use this background
        </button>
        {onAir && <small>Take everything off air first: the whole picture would change.</small>}
      </div>
    </>
  );
}

/** Nothing as long as the service can't be reached: then there is only one choice. */
function useTeam(): [OfTeam | undefined, () => Promise<void>] {
  const [team, setTeam] = useState<OfTeam>();
  // A failed load is swallowed and leaves the team as it was, undefined at first, which hides the
  // choice of scope. The empty dependencies keep the function the same, so the effect below runs
  // on mounting and not on each render.
  const load = useCallback(() => get<OfTeam>(TEAM).then(setTeam, () => {}), []);
  // void keeps the promise from React, which would take a returned value for a cleanup function.
  useEffect(() => void load(), [load]);
  return [team, load];
}

interface CameraProps {
  setting: Setting;
  /** The outputs have it now; it may be a camera that isn't there. */
  kept: Setting;
  choose: (camera: Pick<Setting, 'deviceId' | 'deviceLabel'>) => void;
}

function CameraChoice({ setting, kept, choose }: CameraProps) {
  const cameras = useCameras();
  // The kept camera may be unplugged, or the list not there yet. Without an option of its own the
  // select could not show it as chosen.
  const isUnlisted = kept.deviceId && !cameras.some(({ deviceId }) => deviceId === kept.deviceId);
  // The label is stored along with the id, so a missing camera can still be named. Picking the
  // first line gives an empty id, which lacksCamera then holds back from saving.
  return (
    <select
      className="input"
      value={setting.deviceId}
      onChange={({ target }) => choose({ deviceId: target.value, deviceLabel: target.selectedOptions[0]?.text ?? '' })}
    >
      <option value="">Choose a camera</option>
      {isUnlisted && <option value={kept.deviceId}>{kept.deviceLabel || 'The camera that was chosen'}</option>}
      {cameras.map(({ deviceId, label }, at) => (
        <option key={deviceId} value={deviceId}>
          {label || `Camera ${at + 1}`}
        </option>
      ))}
    </select>
  );
}

const listCameras = async () =>
  (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'videoinput');

function useCameras(): MediaDeviceInfo[] {
  const [cameras, setCameras] = useState<MediaDeviceInfo[]>([]);
  useEffect(() => {
    // Browsers leave mediaDevices out on pages without a secure context; the list then stays
    // empty.
    if (!navigator.mediaDevices) return;
    void attempt('The cameras could not be listed', async () => {
      const known = await listCameras();
      // One label is enough to tell that permission was given before, so nobody is asked again.
      if (known.some(({ label }) => label)) return setCameras(known);
      // Names and ids of cameras are told only after one was allowed.
      const stream = await navigator.mediaDevices.getUserMedia({ video: true });
      // Listed while the stream is still open, as some browsers tell the names only during use.
      setCameras(await listCameras());
      // The stream was opened for the permission alone; stopping its tracks lets go of the camera.
      for (const track of stream.getTracks()) track.stop();
    });
  }, []);
  return cameras;
}
