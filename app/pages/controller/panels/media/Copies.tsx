/*
 * Lists the places where a file is or could be copied to. `CopyHere` handles this computer; the
 * other sources are judged by `mediaId`, which ties together the entries of the same media in
 * different sources. A click starts `copyFile`, and `copying` holds the keys of the copies under
 * way.
 */
import { fileKey } from '../../../shared/media/files.ts';
import './copies.css';
import { Check, Plus } from 'lucide-react';
import { useEffect } from 'react';
import type { MediaClip } from '../../../../shared/media.ts';
import { connections, loadConnections } from '../../../shared/media/connections.ts';
import { library, openLibrary } from '../../../shared/media/library.ts';
import { hasFiles } from '../../../shared/media/media.ts';
import { copyFile, copying, copyKey } from '../../state/media/fileWork.ts';
import { CopyHere } from './CopyHere.tsx';

/** Where else the file is, and where it can be had: on this computer, and in the other sources. */
export function Copies({ file }: { file: Pick<MediaClip, 'connectionId' | 'path' | 'name' | 'mediaId'> }) {
  const { known } = library.use((state) => state);
  const { keys } = copying.use((state) => state);
  const others = connections
    .use((state) => state.list)
    .filter((each) => hasFiles(each) && each.id !== file.connectionId);
  // The connections are loaded only if nobody did so before. Without the library, `known` could
  // not tell which sources have the file.
  useEffect(() => {
    if (!connections.get().list.length) void loadConnections();
    void openLibrary();
  }, []);
  // The library's id goes before the one the file brought along. With neither, no other source is
  // offered, as nothing could be matched.
  const mediaId = known[fileKey(file)]?.mediaId ?? file.mediaId;
  const having = new Set(Object.values(known).flatMap((item) => (item.mediaId === mediaId ? [item.connectionId] : [])));
  return (
    <div className="copies">
      <CopyHere file={file} />
      {(mediaId ? others : []).map((source) => {
        // Asked first, so that a copy under way is shown as such and offers no second click.
        if (keys.has(copyKey(file, source))) return <span key={source.id}>{source.name}: copying…</span>;
        if (having.has(source.id)) {
          return (
            <span key={source.id}>
              <Check size="1.1em" /> {source.name}
            </span>
          );
        }
        return (
          <button
            type="button"
            key={source.id}
            title={`Copy to ${source.name}`}
            onClick={() => copyFile(file, mediaId!, source)}
          >
            <Plus size="1.1em" /> {source.name}
          </button>
        );
      })}
    </div>
  );
}
