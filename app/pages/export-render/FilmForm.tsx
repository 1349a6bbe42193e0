/*
 * Collects the wishes for one film and hands them to the export queue. Hold and name go up to the
 * parent through set, frame rate and folder into the settings, and all return as wishes, so the
 * fields keep no state of their own. The command for the graphic is built only when the form is
 * submitted.
 */
import { isFilmedWhole, MOST_FPS } from '../../shared/exports.ts';
import { missingIn } from '../controller/model/templates.ts';
import { desk } from '../controller/state/desk.ts';
import { desktop } from '../shared/desktop.ts';
import { foot } from '../shared/notices.ts';
import { NoticeLine } from '../shared/parts/NoticeLine.tsx';
import { TimeField } from '../shared/parts/TimeField.tsx';
import { addExport } from './exports.ts';
import {
  commandOf,
  fileNameOf,
  folderText,
  type Graphic,
  holdOf,
  requestFor,
  secondsText,
  type Wishes,
} from './film.ts';
import { GraphicChoice } from './GraphicChoice.tsx';
import { news } from './live.ts';
import { settings } from './settings.ts';

const RATES = [25, 30, 50, MOST_FPS];

interface Props {
  graphic: Graphic;
  graphics: Graphic[];
  wishes: Wishes;
  set: (wishes: Partial<Wishes>) => void;
}

/** What becomes a film, and where it goes. */
export function FilmForm({ graphic, graphics, wishes, set }: Props) {
  const isKnown = news.use((state) => state.isKnown);
  // A graphic that is filmed whole has no hold to choose, and this also decides the file's ending:
  // mp4 for it, mov for others.
  const isWhole = isFilmedWhole(graphic.row.template);
  const name = fileNameOf(graphic, wishes);
  const begin = () => {
    // Desk and palette are read at the press, so the film gets what they hold at that moment.
    // Later edits don't reach a film that already waits.
    const command = commandOf(graphic, desk.get(), news.get().palette);
    addExport(requestFor(graphic, command, wishes), `${name}.${isWhole ? 'mp4' : 'mov'}`);
  };
  // Without preventDefault the browser would load the page anew, and the requests of waiting films
  // are held only in memory.
  return (
    <form className="film-form" onSubmit={(event) => [event.preventDefault(), begin()]}>
      <GraphicChoice graphic={graphic} graphics={graphics} />
      <div className="line">
        {isWhole ? (
          <>
            <span>Length</span>
            <small>One whole turn</small>
          </>
        ) : (
          <TimeField label="Hold" show={secondsText} seconds={holdOf(graphic, wishes)} set={(hold) => set({ hold })} />
        )}
      </div>
      <div className="line">
        <span>Frames</span>
        <div className="seg">
          {RATES.map((fps) => (
            <button type="button" key={fps} aria-pressed={fps === wishes.fps} onClick={() => settings.set({ fps })}>
              {fps}
            </button>
          ))}
        </div>
        <small>a second</small>
      </div>
      <label className="line">
        <span>File name</span>
        <input className="input" dir="auto" value={name} onChange={(event) => set({ name: event.target.value })} />
      </label>
      {desktop && <Folder path={wishes.folder} />}
      <div className="foot">
        <Note graphic={graphic} />
        <button type="submit" className="button go" disabled={!isKnown}>
          Export
        </button>
      </div>
    </form>
  );
}

function Folder({ path }: { path: string | null }) {
  const choose = async () => {
    const chosen = await desktop!.selectExportFolder(path ?? undefined);
    // When no path comes back, the folder chosen before stays.
    if (chosen.path) settings.set({ folder: chosen.path });
  };
  return (
    <div className="line">
      <span>Folder</span>
      <span className="path" title={path ?? undefined}>
        <bdi>{path ? folderText(path) : 'Exports, among the data of Torva'}</bdi>
      </span>
      <button type="button" className="button" onClick={choose}>
        Choose…
      </button>
    </div>
  );
}

/** What needs the operator, else what he will get. */
function Note({ graphic }: { graphic: Graphic }) {
  const notice = foot.use((state) => state.notice);
  if (notice) {
    return (
      <p className="note warn" role="status">
        <NoticeLine notice={notice} />
      </p>
    );
  }
  // An empty field only warns; Export can still be pressed.
  const missing = missingIn(graphic.row, graphic.template);
  if (missing) return <p className="note warn">▲ “{missing.label}” is still empty</p>;
  // Has to agree with the ending that begin gives the file, which rests on the same test.
  const kind = isFilmedWhole(graphic.row.template) ? 'H.264 without transparency' : 'ProRes 4444 with transparency';
  return <p className="note">1920 × 1080, {kind}</p>;
}
