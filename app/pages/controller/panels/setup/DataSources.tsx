/*
 * Lists web data sources and edits them with one form that serves for adding and changing alike.
 * Whether the entry has an id decides which: a click on a row copies that source into the form
 * with its id, and a successful save empties the form again. After each change the list is read
 * anew from the server, and a saved source is tested at once. One test result is held at a time,
 * shown in its row instead of the address.
 */
import { type FormEvent, useState } from 'react';
import { get, post, put, remove } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import type { Source } from '../../model/sources.ts';
import { Delete } from '../../parts/Delete.tsx';

interface Entry {
  /**
   * Set while a stored source is being changed; undefined means that submitting adds a new one.
   */
  id?: number | undefined;
  name: string;
  url: string;
  auth: string;
}

/**
 * Text that is no full address, such as one without a scheme, parses to null and so fails through
 * the empty string. An ftp address parses, but its protocol 'ftp:' doesn't match either.
 */
const isWebAddress = (text: string) => /^https?:$/.test(URL.parse(text.trim())?.protocol ?? '');

const EMPTY: Entry = { name: '', url: '', auth: '' };

/** Web addresses whose values can fill the fields of a graphic. */
export function DataSources() {
  const [list, reload] = useLoaded<{ sources: Source[] }>('/api/api-sources');
  const [entry, setEntry] = useState<Entry>(EMPTY);
  const [tested, setTested] = useState<{ id: number; says: string } | null>(null);
  if (!list) return null;

  const save = async (event: FormEvent) => {
    event.preventDefault();
    // Three cases follow. With id 4 and no key typed, the body has just name and url; with id 4
    // and a key, auth goes along; without an id, auth is sent in any case, as null when empty.
    const { id, name, url, auth } = entry;
    // An empty key of a known source means: leave the stored one.
    const body = { name, url, ...(auth || !id ? { auth: auth || null } : {}) };
    const stored = await attempt('The source was not stored', () =>
      id
        ? put<{ source?: Source }>(`/api/api-sources/${id}`, body)
        : post<{ source?: Source }>('/api/api-sources', body),
    );
    // After a failure the form keeps what was typed, so it can be sent again.
    if (!stored) return;
    setEntry(EMPTY);
    await reload();
    // Comes after the reload, so the row that shows the result is already in the list.
    if (stored.source) await test(stored.source);
  };
  const test = async ({ id }: Source) => {
    const answer = await attempt('The source did not answer', () =>
      get<{ status: number; ok: boolean; bytes: number; preview: string }>(`/api/api-sources/${id}/test`),
    );
    // An error status of the source is still an answer here: a 404 reads 'It answered 404'. Only
    // when the request itself fails does the former result stay.
    if (answer) setTested({ id, says: answer.ok ? answer.preview.slice(0, 160) : `It answered ${answer.status}` });
  };
  const forget = async (id: number) => {
    if (!(await attempt('The source was not deleted', () => remove(`/api/api-sources/${id}`)))) return;
    // If the deleted source is in the form, its text stays but loses the id, so the next submit
    // adds it anew instead of changing something that is gone. The updater function sees what was
    // typed while the request ran.
    setEntry((now) => (now.id === id ? { ...now, id: undefined } : now));
    await reload();
  };

  // Called as a plain function, not used as a component: a component defined in here would be a
  // new type on each render, and the input would lose its focus at every key.
  const field = (key: 'name' | 'url' | 'auth', placeholder: string) => (
    <input
      className="input"
      placeholder={placeholder}
      aria-label={placeholder}
      value={entry[key]}
      onChange={(event) => setEntry({ ...entry, [key]: event.target.value })}
    />
  );
  return (
    <>
      <ul className="kept">
        {list.sources.map((source) => (
          <li key={source.id}>
            <button
              type="button"
              onClick={() => setEntry({ id: source.id, name: source.name, url: source.url, auth: '' })}
            >
              <b>{source.name}</b>
              <small>{tested?.id === source.id ? tested.says : source.url}</small>
            </button>
            <button type="button" className="link" onClick={() => test(source)}>
              Test
            </button>
            <Delete remove={() => forget(source.id)} />
          </li>
        ))}
      </ul>
      <form className="line wrap" onSubmit={save}>
        {field('name', 'Name')}
        {field('url', 'Address (https://…)')}
        {field('auth', entry.id ? 'Access key (unchanged)' : 'Access key, if it needs one')}
        <button type="submit" className="button go" disabled={!entry.name.trim() || !isWebAddress(entry.url)}>
          {entry.id ? 'Change' : 'Add'}
        </button>
      </form>
      <p>JSON and simple XML are read. “Data” above the fields of a graphic fills them from here.</p>
    </>
  );
}
