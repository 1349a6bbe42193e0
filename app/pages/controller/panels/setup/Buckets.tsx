/*
 * Manages the operator's buckets: adding, renaming, showing, ordering and deleting them, and
 * ticking the templates they hold. Requests are handed as functions to the one change function,
 * which runs them and, after success, loads the buckets and the template browser again. Nothing is
 * altered locally, so names, ticks and order follow the server's answer.
 */
import { type FormEvent, useState } from 'react';
import { post, put, remove } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { Delete } from '../../parts/Delete.tsx';
import { TextField } from '../../parts/TextField.tsx';
import { desk } from '../../state/desk.ts';
import { loadTemplates } from '../../state/templates.ts';

interface OwnBucket {
  id: number;
  name: string;
  isGlobal: boolean;
  /**
   * May arrive as a number, hence the Boolean around it at the checkbox.
   */
  is_visible: boolean | number;
  templates: { template_filename: string }[];
}

/**
 * Takes the request unstarted, so that its failure can be caught and told. It resolves to an
 * object after a change and to undefined when there was none.
 */
type Change = (run: () => Promise<unknown>) => Promise<object | undefined>;

/** The operator's own buckets; a template in one of them stands there in the browser. */
export function Buckets() {
  const [all, reload] = useLoaded<OwnBucket[]>('/api/buckets');
  const [open, setOpen] = useState<number | null>(null);
  const own = all?.filter(({ isGlobal }) => !isGlobal) ?? [];
  // Falls back to the first bucket when none was picked or the picked one has been deleted;
  // without buckets it is undefined and the editor is left out.
  const bucket = own.find(({ id }) => id === open) ?? own[0];

  const change: Change = async (run) => {
    // The request has to resolve to something truthy, or it counts as not changed and nothing is
    // loaded again.
    const isChanged = Boolean(await attempt('The bucket was not changed', run));
    return isChanged ? Promise.all([reload(), loadTemplates()]) : undefined;
  };
  // Swaps the open bucket with the one before it and posts the whole order. With ids 7, 3, 9 and 9
  // open, at is 2: the first with gives 7, 9, 9 and the second 7, 9, 3. Both read from order,
  // which with leaves untouched. The first bucket has no neighbour to swap with, so its button is
  // off.
  const moveUp = () => {
    const at = own.indexOf(bucket!);
    const order = own.map(({ id }) => id);
    return post('/api/buckets/reorder', { order: order.with(at - 1, order[at]!).with(at, order[at - 1]!) });
  };

  return (
    <>
      <NewBucket change={change} />
      {own.length > 0 && (
        <div className="line wrap">
          {own.map(({ id, name }) => (
            <button
              type="button"
              className="button"
              key={id}
              aria-pressed={id === bucket?.id}
              onClick={() => setOpen(id)}
            >
              {name}
            </button>
          ))}
        </div>
      )}
      {bucket && (
        <>
          <div className="line">
            <TextField
              key={bucket.id}
              label="Name of the bucket"
              value={bucket.name}
              save={(name) => change(() => put(`/api/buckets/${bucket.id}`, { name }))}
            />
            <label className="tick">
              <input
                type="checkbox"
                checked={Boolean(bucket.is_visible)}
                onChange={({ target }) =>
                  change(() => put(`/api/buckets/${bucket.id}`, { is_visible: target.checked }))
                }
              />
              In the browser
            </label>
            <button type="button" className="link" disabled={bucket === own[0]} onClick={() => change(moveUp)}>
              Move forward
            </button>
            <Delete remove={() => change(() => remove(`/api/buckets/${bucket.id}`))} />
          </div>
          <Contents bucket={bucket} change={change} />
        </>
      )}
    </>
  );
}

function NewBucket({ change }: { change: Change }) {
  const [name, setName] = useState('');
  const add = (event: FormEvent) => {
    event.preventDefault();
    // Empties the field at once; the request below still sends the typed name, because name is a
    // constant of this render.
    setName('');
    void change(() => post('/api/buckets', { name }));
  };
  return (
    <form className="line" onSubmit={add}>
      <input
        className="input"
        placeholder="Name of a new bucket"
        aria-label="Name of a new bucket"
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <button type="submit" className="button" disabled={!name.trim()}>
        Add
      </button>
    </form>
  );
}

/** All templates; those with a tick are in the bucket. */
function Contents({ bucket, change }: { bucket: OwnBucket; change: Change }) {
  const templates = desk.use((state) => state.templates);
  // The ticks are read from the loaded bucket, so one moves only when the reload after a change
  // has come in.
  const has = (filename: string) => bucket.templates.some(({ template_filename }) => template_filename === filename);
  const toggle = (filename: string) => {
    const path = `/api/buckets/${bucket.id}/templates`;
    // For removal the filename is part of the path, so a slash in it has to be encoded; for adding
    // it travels in the body.
    return has(filename)
      ? remove(`${path}/${encodeURIComponent(filename)}`)
      : post(path, { template_filename: filename });
  };
  return (
    <div className="ticks">
      {[...templates.values()].map(({ filename, name }) => (
        <label key={filename}>
          <input type="checkbox" checked={has(filename)} onChange={() => change(() => toggle(filename))} />
          {name}
        </label>
      ))}
    </div>
  );
}
