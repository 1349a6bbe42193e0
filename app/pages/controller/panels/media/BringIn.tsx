import { useEffect, useRef, useState } from 'react';
import type { Connection } from '../../../shared/media/connections.ts';
import { isAsset } from '../../../shared/media/files.ts';
import { media } from '../../../shared/media/media.ts';
import { makeFolder } from '../../state/media/fileWork.ts';
import { uploadFiles } from '../../state/media/uploads.ts';
import { Naming } from './Naming.tsx';

interface Props {
  sources: readonly Connection[];
  /** The folder that is open, with `/`. */
  folder: string;
  /** Such as were dropped here already. */
  files: readonly File[];
  open: (folder: string) => void;
  close: () => void;
}

/** Puts files of this computer, or a new folder, into the folder that is open. */
export function BringIn({ sources, folder, files, open, close }: Props) {
  const [chosen, setChosen] = useState<number | null>(null);
  const [isNaming, setNaming] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  /** The folder that was just named. A share may take seconds to make it, and files chosen meanwhile are meant for it. */
  const making = useRef<Promise<string | undefined>>(undefined);
  useEffect(() => {
    making.current = undefined;
  }, [folder]);
  const told = media.use((state) => state.told);
  const hasFolder = ({ id }: Connection) => told[id]?.listing.folders.includes(folder);
  const source = sources.find(({ id }) => id === chosen) ?? sources.find(hasFolder) ?? sources[0]!;
  const make = async (name: string) => {
    setNaming(false);
    setChosen(source.id);
    making.current = makeFolder(source.id, folder ? `${folder}/${name}` : name);
    const made = await making.current;
    if (made) open(made);
    else making.current = undefined;
  };
  const upload = async (wanted: readonly File[]) => {
    const place = making.current ? await making.current : folder;
    if (place === undefined) return; // the operator is told that there is no such folder
    uploadFiles(source.id, place, wanted);
    close();
  };
  return (
    <div className="bring">
      <select
        className="input"
        aria-label="Put into"
        value={source.id}
        onChange={({ target }) => setChosen(Number(target.value))}
      >
        {sources.map((each) => (
          <option key={each.id} value={each.id}>
            {folder && !isAsset(each) ? `${each.name} / ${folder.replaceAll('/', ' / ')}` : each.name}
          </option>
        ))}
      </select>
      {isNaming ? (
        <Naming label="Name of the folder" make={make} />
      ) : (
        <>
          <button
            type="button"
            className="button go"
            onClick={() => (files.length ? upload(files) : input.current?.click())}
          >
            Upload{files.length > 1 && ` ${files.length} files`}
          </button>
          {!isAsset(source) && (
            <button type="button" className="button" onClick={() => setNaming(true)}>
              New folder
            </button>
          )}
        </>
      )}
      <input
        ref={input}
        type="file"
        accept="video/*,audio/*,image/*,.mxf"
        multiple
        hidden
        onChange={({ target }) => upload([...(target.files ?? [])])}
      />
    </div>
  );
}
