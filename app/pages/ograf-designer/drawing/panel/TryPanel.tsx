/*
 * Runs a trial of the drawing beside the editor: inputs for its fields, its placement, and the
 * buttons that bring it in and take it out. The list of fields is worked out from the drawing on
 * the board, while the values typed and whether the graphic is in come from the trial store. An
 * edit goes out through `tell` as one name with its value, and the inputs show what the store's
 * `data` then holds.
 */
import { useEffect } from 'react';
import type { DesignerPlacement, TemplateLayerField } from '../../../../shared/designer/document.ts';
import { board } from '../state/board.ts';
import { begin, bringIn, end, takeOut, tell, trial } from '../state/trial.ts';
import { Line } from './fields.tsx';
import { Placement } from './GraphicPanel.tsx';
import { FieldValue } from './sources.tsx';

/** The graphic in the operator's hands: its fields, in and out. */
export function TryPanel() {
  const drawing = board.use((state) => state.document);
  const { document, data, isIn, problem } = trial.use((state) => state);
  // The trial lasts as long as the panel is mounted. With dependencies here, an edit of the
  // drawing would end it and begin it anew.
  useEffect(() => {
    void begin();
    return end;
  }, []);
  const texts = drawing.layers.filter(({ editableField }) => editableField);
  const nested = drawing.layers.flatMap(({ templateFields }) => templateFields);
  // A text's content is what its input shows until `data` has a value under that name. An emptied
  // input stays empty, as '' doesn't fall back to the default.
  const own = texts.map(
    ({ fieldName, name, content }): TemplateLayerField => ({
      name: fieldName,
      title: name,
      type: 'string',
      default: content,
    }),
  );
  // One field per name, which also keeps the keys below unique. A Map keeps the place of the first
  // and the value of the last: where a nested field shares its name with a text, it stands in the
  // text's place with its own title, type and default.
  const fields = [...new Map([...own, ...nested].map((field) => [field.name, field])).values()];
  // Durations are in milliseconds: 1250 reads "1.25 s".
  const seconds = (length: number) => `${(length / 1000).toFixed(2)} s`;
  return (
    <>
      <h2>As the operator gets it</h2>
      {problem && (
        <p className="note warn" role="alert">
          ▲ {problem}
        </p>
      )}
      {fields.map((field) => (
        <Line key={field.name} label={field.title}>
          <FieldValue
            field={field}
            value={data[field.name] ?? field.default}
            set={(value) => tell({ [field.name]: value })}
          />
        </Line>
      ))}
      {fields.length > 0 && <hr />}
      {document && (
        <Placement
          placement={(data.placement as DesignerPlacement) ?? document.sourcePlacement}
          set={(placement) => tell({ placement })}
        />
      )}
      <hr />
      <div className="deck">
        <button type="button" className="button go" disabled={isIn} onClick={bringIn}>
          <b>In</b>
          <small>{isIn ? 'It is in' : seconds(drawing.durations.start)}</small>
        </button>
        <button type="button" className="button go" disabled={!isIn} onClick={takeOut}>
          <b>Out</b>
          <small>{isIn ? seconds(drawing.durations.end) : 'It is out'}</small>
        </button>
      </div>
      <p className="note">Nothing here goes on air, and nothing you type here is saved.</p>
    </>
  );
}
