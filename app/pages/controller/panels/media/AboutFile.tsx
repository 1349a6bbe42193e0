/*
 * Shows the sheet about the one file that `library` holds as `about`, and draws nothing without
 * one. Files of a record library and files of other sources part ways here: the first get their
 * tags, collections and hiding from `AssetLines` and `HideAsset`, the second can be renamed,
 * tagged, moved to a folder, hidden or deleted through `changeFile` and `deleteFile`. `Facts` adds
 * what the desk and the measured lengths know of the file. Adding to the rundown and deleting
 * close the sheet before they start.
 */
import { fileKey, isAsset, nameAtSource } from '../../../shared/media/files.ts';
import './about.css';
import { useEffect } from 'react';
import type { MediaClip } from '../../../../shared/media.ts';
import { connections } from '../../../shared/media/connections.ts';
import { Film } from '../../../shared/media/Film.tsx';
import { lengthIn, lengths, measure } from '../../../shared/media/lengths.ts';
import { library } from '../../../shared/media/library.ts';
import { media } from '../../../shared/media/media.ts';
import { nameOfFile } from '../../../shared/media/shelf.ts';
import { clock } from '../../../shared/time.ts';
import { clipIn } from '../../model/clip.ts';
import { keyOf, typeOf } from '../../model/rundown.ts';
import { numberIn } from '../../model/scene.ts';
import { lineOfTags, tagsIn } from '../../model/tags.ts';
import { Delete } from '../../parts/Delete.tsx';
import { TextField } from '../../parts/TextField.tsx';
import { desk } from '../../state/desk.ts';
import { changeFile, deleteFile } from '../../state/media/fileWork.ts';
import { addClip } from '../../state/rundown/rundown.ts';
import { AssetLines, HideAsset } from './Asset.tsx';
import { Copies } from './Copies.tsx';
import { Favorite } from './Favorite.tsx';

const close = () => desk.set({ sheet: null });

/** Everything about one file: over the form, so that the list stays in sight. */
export function AboutFile() {
  // `turn` is the key of the section: when it changes, React builds the whole sheet anew, and
  // whatever its fields held in local state is dropped.
  const { about, known, turn } = library.use((state) => state);
  if (!about) return null;
  const item = known[fileKey(about)];
  const isHidden = item?.source === 'hidden';
  // Closes first and does not wait for the outcome, so a slow deletion does not hold the sheet
  // open. Hide and Show again do without it: the sheet stays, and the label turns over once
  // `known` has the new source.
  const finish = (run: () => unknown) => {
    close();
    void run();
  };
  return (
    <section key={turn} className="sheet about" aria-label="About this file">
      <header>
        {isAsset(about) ? (
          <h3 className="title" dir="auto">
            {about.name}
          </h3>
        ) : (
          <TextField
            className="title"
            label="Name"
            value={nameOfFile(about, known)}
            save={(name) => changeFile(about, { name })}
          />
        )}
        <Film file={about} className="mon" />
        <Facts file={about} />
      </header>
      {isAsset(about) ? <AssetLines key={fileKey(about)} file={about} /> : <OwnLines file={about} />}
      <div className="line">
        <span className="label">Copies</span>
        <Copies file={{ ...about, name: nameAtSource(about) }} />
      </div>
      <div className="line ends">
        <button type="button" className="button go" onClick={() => finish(() => addClip(about))}>
          Add to the rundown
        </button>
        {isAsset(about) ? (
          <HideAsset key={fileKey(about)} file={about} done={close} />
        ) : (
          <>
            <button
              type="button"
              className="link"
              onClick={() => changeFile(about, { source: isHidden ? 'discovered' : 'hidden' })}
            >
              {isHidden ? 'Show again' : 'Hide'}
            </button>
            <Delete remove={() => finish(() => deleteFile(about))}>Delete the file</Delete>
          </>
        )}
      </div>
    </section>
  );
}

/** What is known here of a file whose source keeps nothing but files. */
function OwnLines({ file }: { file: MediaClip }) {
  // `known` may have no entry for the file, or one without tags; both are shown as an empty line.
  const tags = library.use(({ known }) => known[fileKey(file)]?.tags);
  return (
    <>
      <Folder file={file} />
      <div className="line">
        <span className="label">Tags</span>
        <TextField
          label="Tags"
          placeholder="Words to find it by"
          value={lineOfTags(tags ?? [])}
          save={(text) => changeFile(file, { tags: tagsIn(text) })}
        />
      </div>
    </>
  );
}

/**
 * The keys are the types a clip can have; `media` is the one that says nothing more exact than a
 * file.
 */
const TYPES = { video: 'Video', audio: 'Sound', image: 'Picture', media: 'File' };

function Facts({ file }: { file: MediaClip }) {
  // Stays empty until a length is known, and the facts then simply leave it out.
  const seconds = lengths.use((state) => lengthIn(state, file));
  const state = desk.use((all) => all);
  // A picture has no length to measure. `void` keeps the result from React, which would take a
  // returned value for a cleanup function.
  useEffect(() => void (file.type !== 'image' && measure(file)), [file]);
  // The type is checked first, as only clip rows are asked for their clip. Files are compared by
  // key and not by object, so a row that carries its own copy of the clip still counts. A file
  // used twice gives two row numbers.
  const rows = state.rows.filter((row) => typeOf(row) === 'clip' && fileKey(clipIn(row)) === fileKey(file));
  // The time of the last change stands in where the source gives no time of creation.
  const since = file.createdAt ?? file.changedAt;
  // Unknown facts become empty strings and are filtered out before joining, so no stray commas
  // appear.
  const facts = [TYPES[file.type], seconds ? clock(seconds) : '', file.size ? sizeOf(file.size) : ''];
  return (
    <div>
      <small>{facts.filter(Boolean).join(', ')}</small>
      <small>
        {file.connectionName}
        {since ? `, since ${new Date(since).toLocaleDateString('en-GB', { day: 'numeric', month: 'long' })}` : ''}
      </small>
      {rows.length > 0 && (
        <small>In this rundown: row {rows.map((row) => numberIn(state, keyOf(row))).join(', ')}</small>
      )}
    </div>
  );
}

/**
 * Counts in thousands, not in 1024s: 1,500,000,000 bytes are 1500 megabytes and read "1.5 GB",
 * 2,400,000 bytes read "2 MB".
 */
function sizeOf(bytes: number): string {
  const megabytes = bytes / 1e6;
  if (megabytes >= 1000) return `${(megabytes / 1000).toFixed(1)} GB`;
  // Kilobytes are rounded up, so a file of 400 bytes reads "1 kB" and not "0 kB".
  return megabytes >= 1 ? `${Math.round(megabytes)} MB` : `${Math.ceil(bytes / 1000)} kB`;
}

/** Choosing another folder moves the file itself; media servers move none. */
function Folder({ file }: { file: MediaClip }) {
  // Before the source has been listed there is nothing here, and both lists start out empty.
  const { clips = [], folders = [] } = media.use(({ told }) => told[file.connectionId]?.listing) ?? {};
  const source = connections.use((state) => state.list).find(({ id }) => id === file.connectionId);
  const current = file.virtualFolder ?? '';
  // A TriCaster lists files only.
  const ofFiles = clips.map(({ virtualFolder = '' }) => virtualFolder);
  // The set drops duplicates, and the empty string, which stands for no folder, sorts to the top.
  // `current` is put in by itself so that the select has a matching option even when the listing
  // lacks it. With `a` as the current folder, `a` and `b` listed and a clip in `b/c`, the choices
  // are none, `a`, `b` and `b/c`.
  const choices = [...new Set(['', current, ...folders, ...ofFiles])].sort();
  return (
    <div className="line">
      <span className="label">Folder</span>
      <select
        className="input"
        aria-label="Folder"
        value={current}
        disabled={source?.sourceType === 'media_server'}
        onChange={({ target }) => changeFile(file, { virtualFolder: target.value })}
      >
        {choices.map((folder) => (
          <option key={folder} value={folder}>
            {folder.replaceAll('/', ' / ') || 'No folder'}
          </option>
        ))}
      </select>
      <Favorite key={fileKey(file)} file={file} />
    </div>
  );
}
