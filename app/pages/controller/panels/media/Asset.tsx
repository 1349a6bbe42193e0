/*
 * Draws the lines of the sheet that talk to a record library directly: tags, collections and
 * hiding. Each component reads what it needs from the library when it appears, keeps the answer in
 * local state and updates that state from the replies to its own changes. Hiding may take two
 * rounds, as the library can answer with an objection first.
 */
import { useEffect, useState } from 'react';
import type { MediaClip } from '../../../../shared/media.ts';
import type { RecordCollection } from '../../../../shared/recordLibrary.ts';
import { lineOfTags, tagsIn } from '../../model/tags.ts';
import { Delete } from '../../parts/Delete.tsx';
import { TextField } from '../../parts/TextField.tsx';
import {
  addToCollection,
  changeTags,
  hideAsset,
  makeCollection,
  readCollections,
  readTags,
} from '../../state/media/assets.ts';
import { Favorite } from './Favorite.tsx';
import { Naming } from './Naming.tsx';

interface Props {
  file: MediaClip;
}

/** What a record library itself says of a clip: everybody who uses the library sees it. */
export function AssetLines({ file }: Props) {
  return (
    <>
      <Collection file={file} />
      <Tags file={file} />
    </>
  );
}

function Tags({ file }: Props) {
  // Undefined means not yet answered, which is different from an empty list: the field appears
  // only after the answer, so nobody types over tags that were not read.
  const [tags, setTags] = useState<string[]>();
  useEffect(() => void readTags(file).then(setTags), [file]);
  const save = async (line: string) => {
    // Hands over the tags as last read beside the new ones. `tags` is set by now, because the
    // field that calls `save` is drawn only with them.
    const stored = await changeTags(file, tagsIn(line), tags!);
    // Shows what the library stored, not what was typed. Without an answer the old tags stay.
    if (stored) setTags(stored);
    return stored;
  };
  return (
    <div className="line">
      <span className="label">Tags</span>
      {tags ? (
        <TextField label="Tags" placeholder="Words to find it by" value={lineOfTags(tags)} save={save} />
      ) : (
        <small>Asking the library…</small>
      )}
    </div>
  );
}

/**
 * The value of the last option in the select. It shares the space of the collection ids, so no
 * collection may have this id.
 */
const NEW = 'new';

function Collection({ file }: Props) {
  const { connectionId } = file;
  const [collections, setCollections] = useState<RecordCollection[]>([]);
  const [isNaming, setNaming] = useState(false);
  const [added, setAdded] = useState('');
  useEffect(() => void readCollections(connectionId).then(setCollections), [connectionId]);
  const add = async (id: string, name: string) => {
    // The name appears in the select only after the library took the clip; a failed attempt leaves
    // the earlier text.
    if (await addToCollection(file, id)) setAdded(name);
  };
  const choose = (id: string) => {
    if (id === NEW) return setNaming(true);
    void add(id, collections.find((each) => each.id === id)!.name);
  };
  const make = async (name: string) => {
    // The select returns at once, while the library is still making the collection.
    setNaming(false);
    const id = await makeCollection(connectionId, name);
    if (!id) return;
    // Listed before the clip is added, because the collection exists even if adding the clip then
    // fails.
    setCollections([...collections, { id, name, writable: true }]);
    await add(id, name);
  };
  // The value of the select is fixed to the empty option. It springs back after each choice, so
  // the same collection can be chosen twice, and that option tells where the clip went last.
  return (
    <div className="line">
      <span className="label">Add to</span>
      {isNaming ? (
        <Naming label="Name of the collection" make={make} />
      ) : (
        <select className="input" aria-label="Collection" value="" onChange={({ target }) => choose(target.value)}>
          <option value="">{added ? `Added to ${added}` : 'Collection…'}</option>
          {collections.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
          <option value={NEW}>New collection…</option>
        </select>
      )}
      {!isNaming && <Favorite file={file} />}
    </div>
  );
}

/** Nothing is deleted in a library. Where others use the clip, it asks again. */
export function HideAsset({ file, done }: Props & { done: () => void }) {
  const [objection, setObjection] = useState('');
  const hide = async (isSure: boolean) => {
    // Three outcomes: a text is an objection and brings up the second button, an empty string
    // means done and closes, and no answer at all leaves the sheet open without an objection.
    const against = await hideAsset(file, isSure);
    setObjection(against ?? '');
    if (against === '') done();
  };
  if (!objection) {
    return (
      <Delete remove={() => hide(false)} question="Hide it for everybody">
        Hide in the library
      </Delete>
    );
  }
  return (
    <>
      <small className="warn against">▲ {objection}</small>
      <button type="button" className="link sure" onClick={() => hide(true)}>
        Hide it anyway
      </button>
    </>
  );
}
