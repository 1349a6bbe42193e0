/*
 * Shows a sheet for going from one piece of work to another: a drawn graphic, a new one or the
 * short form. The list is read from the server, narrowed to graphics with designer durations and
 * then by the words in the search field. Whatever is picked closes the sheet and is handed to the
 * bench through take.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { get } from '../shared/api.ts';
import { bench, take, type Work } from './bench.ts';

interface Listed {
  name: string;
  filename: string;
  templateDescriptor: { name?: string; designerDurations?: unknown } | null;
}

interface Props {
  close: () => void;
  /** What a view can do beside opening another graphic. */
  children?: ReactNode;
}

/** Graphics that were drawn here, and the ways to a new one. */
export function Opener({ close, children }: Props) {
  const work = bench.use((state) => state.work);
  const [drawn, setDrawn] = useState<Listed[]>([]);
  const [wanted, setWanted] = useState('');
  // The top bar mounts this only while it is open, so the list is read afresh at each opening.
  useEffect(() => {
    const read = async () => setDrawn((await get<Listed[]>('/api/templates')).filter(isDrawn));
    read().catch(() => {}); // without them there is still a new one to begin
  }, []);
  // An empty search finds everything, as each name includes the empty string. Spaces around the
  // words and capitals don't count: " News" finds "evening news".
  const found = drawn.filter((each) => nameOf(each).toLowerCase().includes(wanted.trim().toLowerCase()));
  const open = (next: Work) => {
    close();
    take(next);
  };
  return (
    <div className="sheet opener">
      {drawn.length > 0 && (
        <>
          <input
            className="input"
            // biome-ignore lint/a11y/noAutofocus: whoever opens the list looks for a graphic
            autoFocus
            placeholder="Find a graphic"
            value={wanted}
            onChange={({ target }) => setWanted(target.value)}
          />
          <ul>
            {found.map((each) => (
              <li key={each.filename}>
                <button type="button" onClick={() => open({ view: 'drawing', graphic: each.filename })}>
                  <span dir="auto">{nameOf(each)}</span>
                  {work.view === 'drawing' && work.graphic === each.filename && <small>Open</small>}
                </button>
              </li>
            ))}
          </ul>
          <hr />
        </>
      )}
      <button type="button" onClick={() => open({ view: 'drawing', graphic: null })}>
        New graphic
      </button>
      <button type="button" onClick={() => open({ view: 'form' })}>
        New from a short form
      </button>
      {children}
    </div>
  );
}

/**
 * Templates without a descriptor, or without durations in it, stay out of the list.
 */
const isDrawn = ({ templateDescriptor }: Listed) => Boolean(templateDescriptor?.designerDurations);
/**
 * The name in the descriptor goes first; the listed one stands in only when that is null or
 * undefined.
 */
const nameOf = ({ name, templateDescriptor }: Listed) => templateDescriptor?.name ?? name;
