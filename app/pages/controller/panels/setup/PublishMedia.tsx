import { useState } from 'react';
import { titleOf } from '../../../../shared/rundown.ts';
import { CLIP } from '../../model/rundown.ts';
import { connections } from '../../state/connections.ts';
import { desk } from '../../state/desk.ts';
import { hasFiles } from '../../state/media.ts';
import { publishing, publishMedia } from '../../state/publishing.ts';

/** Sends the media of the open rundown to a source that other playout machines reach too. */
export function PublishMedia() {
  const { file, titles, rows } = desk.use((state) => state);
  const { to, said } = publishing.use((state) => state);
  const targets = connections.use((state) => state.list).filter(hasFiles);
  const [chosen, setChosen] = useState<number | null>(null);
  // A folder may be on this computer only.
  const shared = targets.find(({ sourceType }) => sourceType !== 'local_folder');
  const target = targets.find(({ id }) => id === chosen) ?? shared ?? targets[0];
  if (!target || !rows.some(({ template }) => template === CLIP)) return null;
  return (
    <>
      <h3 dir="auto">Media of {file ? titleOf(file, titles) : 'this rundown'}</h3>
      <div className="line">
        <span className="label">Elsewhere</span>
        <select
          className="input"
          aria-label="Send to"
          value={target.id}
          onChange={(event) => setChosen(Number(event.target.value))}
        >
          {targets.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <button type="button" className="button" disabled={to !== null} onClick={() => publishMedia(target)}>
          Send to shared storage
        </button>
      </div>
      {to && <small>Sending to {to}…</small>}
      {said && said.done > 0 && (
        <small>
          {said.done} {said.done === 1 ? 'file is' : 'files are'} on {said.to}
        </small>
      )}
      {said?.missing.map(({ key, name, reason }) => (
        <small key={key} className="warn">
          ▲ {name}: {reason}
        </small>
      ))}
    </>
  );
}
