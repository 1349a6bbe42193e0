/*
 * Lets the operator pick a data source, match its values to the fields of the selected row and
 * write them into that row. The outer component loads the sources and settles which source and row
 * are meant. `Match` then reads the pairs of that source, holds the mapping in its own state and
 * offers a choice for each field. Its button edits the row, closes the sheet and saves the mapping
 * with the source, under the row's template, where a later `Match` looks for its first mapping.
 */
import { useCallback, useEffect, useState } from 'react';
import { get, put } from '../../shared/api.ts';
import { attempt } from '../../shared/notices.ts';
import { useLoaded } from '../../shared/useLoaded.ts';
import { keyOf, type Row } from '../model/rundown.ts';
import { rowIn, titleIn } from '../model/scene.ts';
import { filled, type Mapping, type Pairs, type Source, withPreset } from '../model/sources.ts';
import { fieldsOf, type Template } from '../model/templates.ts';
import { desk } from '../state/desk.ts';
import { edit } from '../state/rundown/edits.ts';

/** Fills the fields of the selected graphic from a data source; nothing goes on air by it. */
export function FillFromSource() {
  const state = desk.use((all) => all);
  const [list] = useLoaded<{ sources: Source[] }>('/api/api-sources');
  const [chosen, setChosen] = useState<number | null>(null);
  const row = rowIn(state, state.selected);
  // Before a choice, or when the chosen id is not in the list, the first source stands in. An
  // empty list leaves this undefined, which brings up the hint instead of the select.
  const source = list?.sources.find(({ id }) => id === chosen) ?? list?.sources[0];
  return (
    <section className="sheet fill" aria-label="Fill from data">
      {list && !source && <p>No data source yet. Add one under “Set up”.</p>}
      {!row && <p>Select a graphic to fill.</p>}
      {list && source && row && (
        <>
          <select
            className="input"
            aria-label="Data source"
            value={source.id}
            onChange={(event) => setChosen(Number(event.target.value))}
          >
            {list.sources.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </select>
          <Match
            key={`${source.id} ${row.id}`}
            source={source}
            row={row}
            template={state.templates.get(row.template)}
            name={titleIn(state, keyOf(row))}
          />
        </>
      )}
    </section>
  );
}

const TOO_LARGE = 'is too large: it has more than 1 MB';
const UNREADABLE = 'has no values that can be read. JSON and simple XML can';

interface MatchProps {
  source: Source;
  row: Row;
  template: Template | undefined;
  name: string;
}

interface Answer {
  pairs: Pairs;
  contentType: string;
  ok: boolean;
  status: number;
  truncated: boolean;
}

/**
 * Its key holds both source and row, so a change of either mounts it anew. The first mapping is
 * read at mounting only: without that key, the mapping of one source would be applied to the pairs
 * of another.
 */
function Match({ source, row, template, name }: MatchProps) {
  // Null while the answer is awaited, 'none' when the reading failed. An empty object is a reading
  // that succeeded and found nothing, which gets a message of its own below.
  const [pairs, setPairs] = useState<Pairs | 'none' | null>(null);
  const [isCut, setIsCut] = useState(false);
  const [mapping, setMapping] = useState<Mapping>(source.config?.presets?.[row.template] ?? {});
  const read = useCallback(async () => {
    setPairs(null);
    const found = await attempt(`${source.name} gave no values`, async () => {
      const answer = await get<Answer>(`/api/api-sources/${source.id}/data`);
      // The server can answer well and still report that the source did not. A source that gave
      // 404 ends here as a failure, "it answered 404", and its pairs are not used.
      if (!answer.ok) throw new Error(`it answered ${answer.status}`);
      setIsCut(answer.truncated);
      // Signs written by name are resolved outside JSON only; in JSON an "&amp;" is taken as the
      // text it is.
      return answer.contentType.includes('json') ? answer.pairs : readMarkup(answer.pairs);
    });
    setPairs(found ?? 'none');
  }, [source]);
  // `void` drops the promise, since an effect may return nothing but a cleanup function.
  useEffect(() => void read(), [read]);
  if (!pairs) return <p>Reading {source.name}…</p>;
  if (pairs === 'none' || !Object.keys(pairs).length) {
    const problem = pairs === 'none' ? 'gave no values' : isCut ? TOO_LARGE : UNREADABLE;
    return (
      <>
        <p>
          {source.name} {problem}.
        </p>
        <button type="button" className="button" onClick={read}>
          Try again
        </button>
      </>
    );
  }

  const values = filled(mapping, pairs);
  const fill = () => {
    // The row is filled first and apart from the saving: if the mapping can't be kept, the values
    // are in the row all the same.
    edit(row.id, values);
    desk.set({ sheet: null });
    const config = withPreset(source.config, row.template, mapping);
    void attempt('The choice of values was not kept', () => put(`/api/api-sources/${source.id}/config`, { config }));
  };
  return (
    <>
      {isCut && <p>{source.name} has more than 1 MB. These are the values at its beginning.</p>}
      <div className="match">
        {fieldsOf(template, row).map((field) => (
          <label key={field.name}>
            <span>{field.label}</span>
            <select
              className="input"
              aria-label={field.label}
              value={mapping[field.name] ?? ''}
              onChange={(event) => setMapping({ ...mapping, [field.name]: event.target.value })}
            >
              <option value="">Leave as it is</option>
              {Object.entries(pairs).map(([pair, value]) => (
                <option key={pair} value={pair}>
                  {pair}: {value.slice(0, 60)}
                </option>
              ))}
            </select>
          </label>
        ))}
      </div>
      <button type="button" className="button go" disabled={!Object.keys(values).length} onClick={fill}>
        Fill {name}
      </button>
    </>
  );
}

/** XML and HTML write some signs by their names: "Salt &amp; Sea". */
function readMarkup(pairs: Pairs): Pairs {
  // The browser's HTML parser turns "Salt &amp; Sea" into "Salt & Sea". Tags within the text go,
  // and the words between them stay.
  const read = (text: string) => new DOMParser().parseFromString(text, 'text/html').body.textContent;
  return Object.fromEntries(Object.entries(pairs).map(([name, text]) => [name, read(text)]));
}
