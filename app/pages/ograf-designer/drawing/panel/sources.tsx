/*
 * Gives the panel its fields for layers that show something from elsewhere: a picture, another
 * graphic or a film. Changes go into the drawing through `setLayer`, or through `setFilm` for
 * films. `FieldValue` chooses a control by the type of a field and writes nothing itself, so it
 * serves the defaults kept in a layer here as well as the values of a trial.
 */
import { useRef, useState } from 'react';
import type { DesignerLayer, TemplateLayerField } from '../../../../shared/designer/document.ts';
import { setFilm } from '../shelf/footage.ts';
import { TemplateShelf } from '../shelf/TemplateShelf.tsx';
import { board } from '../state/board.ts';
import { setLayer } from '../state/edits.ts';
import { readPhoto } from '../state/photos.ts';
import { Figure, Line, Switch } from './fields.tsx';

export function ImageFields({ layer }: { layer: DesignerLayer }) {
  const file = useRef<HTMLInputElement>(null);
  // The layer is written after the file has been read, so one that can't be read leaves the old
  // picture in place and gives a notice. Closing the file dialog without a choice does nothing.
  const replace = async (photo: File | undefined) => {
    if (!photo) return;
    try {
      setLayer(layer.id, { imageSrc: (await readPhoto(photo)).source });
    } catch {
      board.set({ notice: `${photo.name} is no picture that can be shown.` });
    }
  };
  return (
    <Line label="Picture">
      <button type="button" className="button" onClick={() => file.current!.click()}>
        Choose another
      </button>
      <input ref={file} type="file" accept="image/*" hidden onChange={({ target }) => replace(target.files?.[0])} />
    </Line>
  );
}

/** The graphic that a layer shows, and what its fields begin with. */
export function TemplateFields({ layer }: { layer: DesignerLayer }) {
  const [isChoosing, setChoosing] = useState(false);
  const { id, sourceTemplateName, templateFields } = layer;
  // The list of fields is handed over whole, so the other fields have to go along. They keep their
  // order.
  const set = (name: string, value: TemplateLayerField['default']) =>
    setLayer(id, {
      templateFields: templateFields.map((field) => (field.name === name ? { ...field, default: value } : field)),
    });
  return (
    <>
      <Line label="Shows">
        <button
          type="button"
          className="input pick"
          aria-expanded={isChoosing}
          onClick={() => setChoosing(!isChoosing)}
        >
          {sourceTemplateName}
        </button>
      </Line>
      {isChoosing && <TemplateShelf layer={id} done={() => setChoosing(false)} />}
      {templateFields.map((field) => (
        <Line key={field.name} label={field.title}>
          <FieldValue field={field} value={field.default} set={(value) => set(field.name, value)} />
        </Line>
      ))}
      {templateFields.length > 0 && <hr />}
    </>
  );
}

interface FieldProps {
  field: Pick<TemplateLayerField, 'type' | 'title'>;
  /**
   * May be of another type than the field, so each control converts it: a switch is on for `true`
   * alone, and a number takes "12" as 12 and "abc" as 0.
   */
  value: unknown;
  set: (value: TemplateLayerField['default']) => void;
}

/** A field of a graphic, as its type wants to be filled in. */
export function FieldValue({ field: { type, title }, value, set }: FieldProps) {
  if (type === 'boolean') return <Switch name={title} isOn={value === true} set={set} />;
  if (type === 'number') {
    return <Figure name={title} value={Number(value) || 0} range={[-100_000, 100_000]} set={set} />;
  }
  // As many rows as the text has lines, five at most: three lines give three rows, nine lines give
  // five.
  return (
    <textarea
      className="input"
      dir="auto"
      aria-label={title}
      rows={Math.min(5, String(value).split('\n').length)}
      value={String(value)}
      onChange={({ target }) => set(target.value)}
    />
  );
}

/**
 * A film keeps its times in milliseconds, the figures show seconds. `set` below goes the other
 * way: 1.25 becomes 1250.
 */
const seconds = (milliseconds: number) => milliseconds / 1000;
/**
 * Milliseconds of a film that its two cuts have to leave between them.
 */
const SHORTEST = 40;

/** Which part of a film one draws over, and when. */
export function FootageFields({ layer }: { layer: DesignerLayer }) {
  // Must be rendered only for a layer that has a film.
  const film = layer.referenceVideo!;
  const { start, trimStart, trimEnd, sourceDuration, preserveAlpha } = film;
  // Takes the name first and gives back the setter for it, so each figure changes its one value
  // and leaves the rest of the film alone.
  const set = (name: 'start' | 'trimStart' | 'trimEnd') => (value: number) =>
    setFilm(layer.id, { [name]: Math.round(value * 1000) });
  // How far one cut may go, given the other. Of a film of 10000 ms with 4000 cut from its end,
  // 10000 - 4000 - 40 = 5960 can go from its beginning, shown as 5.96 s. Where nothing is left to
  // cut, the range is 0 to 0 instead of turning negative.
  const room = (other: number) => [0, seconds(Math.max(0, sourceDuration - other - SHORTEST))] as const;
  return (
    <>
      <p className="note">Shown while you design, never in the graphic. It sets the length of the timeline.</p>
      <hr />
      <Line label="Begins">
        <Figure name="Begins" value={seconds(start)} range={[0, 1800]} places={2} unit=" s" set={set('start')} />
      </Line>
      <Line label="Without">
        <Figure
          name="Left out at its beginning"
          label="first"
          value={seconds(trimStart)}
          range={room(trimEnd)}
          places={2}
          unit=" s"
          set={set('trimStart')}
        />
        <Figure
          name="Left out at its end"
          label="last"
          value={seconds(trimEnd)}
          range={room(trimStart)}
          places={2}
          unit=" s"
          set={set('trimEnd')}
        />
      </Line>
      <Line label="Alpha">
        <Switch
          name="Keeps what is see-through"
          isOn={preserveAlpha}
          set={(isTransparent) => setFilm(layer.id, { preserveAlpha: isTransparent })}
        />
        <small>keeps what is see-through</small>
      </Line>
    </>
  );
}
