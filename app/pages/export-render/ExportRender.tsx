/*
 * Picks the graphic to be filmed and puts its picture and form above the list of exports. The
 * graphic follows the desk's selection, while frame rate and folder come from the settings and so
 * outlast a change of graphic.
 */
import { useState } from 'react';
import { desk } from '../controller/state/desk.ts';
import { ExportList } from './ExportList.tsx';
import { FilmForm } from './FilmForm.tsx';
import { type Graphic, graphicsIn, type Wishes } from './film.ts';
import { Picture } from './Picture.tsx';
import { settings } from './settings.ts';

/** A graphic of the rundown becomes a film, with the transparency that it has on the outputs. */
export function ExportRender() {
  const scene = desk.use((state) => state);
  const graphics = graphicsIn(scene);
  // A selected row that is no graphic falls back to the first one; an empty rundown gives
  // undefined.
  const graphic = graphics.find(({ key }) => key === scene.selected) ?? graphics[0];
  return (
    <>
      {graphic ? (
        <NextFilm key={graphic.key} graphic={graphic} graphics={graphics} />
      ) : (
        <p className="none">{scene.turn !== null && 'This rundown has no graphic yet.'}</p>
      )}
      <ExportList />
    </>
  );
}

function NextFilm({ graphic, graphics }: { graphic: Graphic; graphics: Graphic[] }) {
  const { fps, folder } = settings.use((state) => state);
  // Hold and name belong to one graphic: the key on NextFilm mounts it anew for another, which
  // sets both back to null.
  const [own, setOwn] = useState<Pick<Wishes, 'hold' | 'name'>>({ hold: null, name: null });
  const wishes = { fps, folder, ...own };
  return (
    <>
      <Picture graphic={graphic} wishes={wishes} />
      <FilmForm
        graphic={graphic}
        graphics={graphics}
        wishes={wishes}
        set={(news) => setOwn((before) => ({ ...before, ...news }))}
      />
    </>
  );
}
