/*
 * Lets one choose a media source, search its films and lay one of them under the drawing. Two
 * effects follow each other: the first reads the sources and chooses the first one, and that
 * choice makes the second read its films. The search works on the films already read and asks the
 * server nothing. Each film that is shown fetches its own picture.
 */
import { useEffect, useState } from 'react';
import type { MediaClip } from '../../../../shared/media.ts';
import { wordsOf } from '../../../shared/api.ts';
import { addFilm, readFilms, readSources, type Source } from './footage.ts';
import { Shelf, Thing } from './Shelf.tsx';
import { useStill } from './useStill.ts';

/** Each picture is made by the server from its film, so no more than one looks through. */
const MOST_SHOWN = 60;

/** Films of the media sources, to draw over. */
export function FilmShelf() {
  const [sources, setSources] = useState<Source[]>([]);
  const [source, setSource] = useState<Source | null>(null);
  // Null while they are being read, an empty list when there are none. "Looking…" and "No films
  // here." are told apart by this.
  const [films, setFilms] = useState<MediaClip[] | null>(null);
  const [problem, setProblem] = useState('');
  const [wanted, setWanted] = useState('');
  useEffect(() => {
    const read = async () => {
      const found = await readSources();
      setSources(found);
      setSource(found[0] ?? null);
    };
    // Without sources none is chosen, so the second effect reads nothing and this message stays.
    read().catch((error) => setProblem(wordsOf(error)));
  }, []);
  useEffect(() => {
    // Belongs to this one run of the effect. When another source is chosen, the cleanup sets it to
    // false, and a late answer of the earlier source can't replace the films or the message of the
    // new one.
    let isWanted = true;
    // Clears the list at once, or the films of the earlier source would stand under the new one
    // until the answer comes.
    setFilms(null);
    setProblem('');
    if (source) {
      readFilms(source).then(
        (found) => isWanted && setFilms(found),
        (error) => isWanted && setProblem(wordsOf(error)),
      );
    }
    return () => {
      isWanted = false;
    };
  }, [source]);
  const take = (film: MediaClip) => addFilm(film).catch((error) => setProblem(wordsOf(error)));
  // An empty search finds everything. The list is cut to `MOST_SHOWN` after this, so a search also
  // reaches films beyond the first 60.
  const found = (films ?? []).filter(({ name }) => name.toLowerCase().includes(wanted.trim().toLowerCase()));
  return (
    <Shelf
      what="footage"
      hint="Shown while you design, never in the graphic"
      wanted={wanted}
      setWanted={setWanted}
      sources={
        <div className="sources">
          {sources.map((each) => (
            <button type="button" key={each.id} aria-pressed={each === source} onClick={() => setSource(each)}>
              {each.name}
              {each === source && films && <span>{films.length}</span>}
            </button>
          ))}
        </div>
      }
    >
      {problem ? (
        <p className="warn">▲ {problem}</p>
      ) : source && !films ? (
        <p>Looking…</p>
      ) : (
        !found.length && (
          <p>
            {sources.length
              ? 'No films here.'
              : 'No media source yet. The controller adds one under Set up, Connections.'}
          </p>
        )
      )}
      {found.slice(0, MOST_SHOWN).map((film) => (
        <Film key={film.path} film={film} take={() => take(film)} />
      ))}
    </Shelf>
  );
}

function Film({ film, take }: { film: MediaClip; take: () => void }) {
  const { connectionId, path, name, duration } = film;
  const picture = useStill(connectionId, path);
  // A film of unknown length counts as 0 and gets no length below, rather than "0:00".
  const seconds = Math.round(duration ?? 0);
  // 125 seconds are 2 minutes and 5, padded to "2:05".
  const length = seconds ? `${Math.floor(seconds / 60)}:${`${seconds % 60}`.padStart(2, '0')}` : '';
  return <Thing name={name} about={length} picture={picture} take={take} />;
}
