/*
 * Edits a text layer: its words, the field through which an operator can change them, and its
 * font, colour, size and alignment. Words and field are stored on the layer itself, while the look
 * is shown as it is at the current time. The layer's name follows the words or the field until
 * someone gives it another, which is told by comparing it with the name that would have been made
 * from them. Fonts come from a shared store that is filled when the font field first appears.
 */
import { AlignCenter, AlignLeft, AlignRight } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { type DesignerLayer, isFieldName } from '../../../../shared/designer/document.ts';
import { freeField, TYPE_NAMES } from '../../../../shared/designer/newLayer.ts';
import { withAlign } from '../../../../shared/designer/plateChoice.ts';
import { board, change, now } from '../state/board.ts';
import { setLayer, setValues } from '../state/edits.ts';
import { fonts, readOwnFonts } from '../state/fonts.ts';
import { library } from '../state/library.ts';
import { Line, Pick, Sides, Switch } from './fields.tsx';
import { LayerInk, LayerValue, type Shown } from './LayerValue.tsx';

/** What a text is called that nobody has named. */
const nameFrom = (words: string) => words.trim().split('\n', 1)[0]!.slice(0, 40) || TYPE_NAMES.text;
/**
 * 'guest_name' becomes 'guest name'. As with words, it is cut to 40 characters, and if nothing is
 * left the name of the type is used.
 */
const nameFromField = (fieldName: string) => nameFrom(fieldName.replaceAll('_', ' '));

/** The words, and whether the operator can change them. */
export function TextWords({ layer }: { layer: DesignerLayer }) {
  const { id, content, name, editableField, fieldName } = layer;
  const words = useRef<HTMLTextAreaElement>(null);
  const refused = library.use(({ refusal }) => refusal?.layers.includes(id) ?? false);
  // Taken from the saved document, so it stays put while the field is being renamed; undefined for
  // a layer that has not been saved yet.
  const known = board.use(({ saved }) => saved.layers.find((each) => each.id === id)?.fieldName);
  // The text is new if the document before the latest change had no layer with this id. Without
  // any past nothing is selected, and since only the id is watched, later typing does not select
  // the words again.
  useEffect(() => {
    // Whoever has just drawn a text goes on by typing it.
    const isNew = board
      .get()
      .past.at(-1)
      ?.before.layers.every((layer) => layer.id !== id);
    if (isNew) words.current?.select();
  }, [id]);
  const type = (typed: string) => {
    // With the words 'Goal' and the name 'Goal', typing 'Goals' renames the layer too; a layer
    // named 'Scorer' keeps its name.
    setLayer(id, { content: typed, name: name === nameFrom(content) ? nameFrom(typed) : name });
  };
  /** Operators read the layer's name beside the field. */
  const nameField = (typed: string) => {
    // Each space turns into an underscore as it is typed, so 'guest name' is stored as
    // 'guest_name'. Other characters are let through, and FieldNote warns of them.
    const given = typed.replace(/\s/g, '_');
    // Compared with the old words and the old field name, before either is replaced.
    const follows = [nameFrom(content), nameFromField(fieldName)].includes(name);
    setLayer(id, { fieldName: given, name: follows ? nameFromField(given) : name });
  };
  const setField = (isOn: boolean) =>
    setLayer(id, { editableField: isOn, fieldName: isOn ? freeField(board.get().document, name) : '' });
  return (
    <>
      <Line label="Text">
        <textarea
          ref={words}
          className="input"
          dir="auto"
          aria-label="Text"
          rows={Math.min(5, content.split('\n').length)}
          maxLength={5000}
          value={content}
          onChange={({ target }) => type(target.value)}
        />
      </Line>
      <Line label="Field">
        <Switch name="The operator can change it" isOn={editableField} set={setField} />
        {editableField ? (
          <input
            className="input"
            aria-label="Name of the field"
            aria-invalid={refused}
            maxLength={64}
            value={fieldName}
            onChange={({ target }) => nameField(target.value)}
          />
        ) : (
          <small>always the same</small>
        )}
      </Line>
      {editableField && <FieldNote name={fieldName} known={known} />}
      <hr />
    </>
  );
}

/** What its name costs: the one that it has in the library is `known` to rundowns. */
function FieldNote({ name, known }: { name: string; known: string | undefined }) {
  if (name && !isFieldName(name)) {
    return <p className="note warn">▲ Only a to z, digits and _. What operators read is the layer’s name, above.</p>;
  }
  // Nothing is lost by naming a field that was never saved, or by going back to the saved name.
  // Saved as 'guest' and now 'speaker', it warns.
  if (!known || known === name) return null;
  return <p className="note warn">▲ What rundowns have for “{known}” will not be shown in a field of another name.</p>;
}

const SIDES = [
  ['left', <AlignLeft key="left" />, 'Left'],
  ['center', <AlignCenter key="center" />, 'Centre'],
  ['right', <AlignRight key="right" />, 'Right'],
] as const;

/**
 * Alignment is changed in the whole document through withAlign, which also gets the current time;
 * the other looks are values of this layer alone.
 */
export function TextLook({ layer, state }: Shown) {
  const shown = { layer, state };
  return (
    <>
      <Line label="Font">
        <FontPick {...shown} />
        <LayerInk {...shown} of="fill" name="Colour of the text" />
      </Line>
      <Line>
        <LayerValue {...shown} of="fontSize" name="Size of the text" label="Size" />
        <LayerValue {...shown} of="fontWeight" name="Weight" label="Weight" />
      </Line>
      <Line label="Align">
        <Sides
          name="Align"
          value={state.textAlign}
          choices={SIDES}
          set={(textAlign) => change((document) => withAlign(document, layer, textAlign, now()))}
        />
      </Line>
    </>
  );
}

const ANOTHER = '…';

/** The fonts that every output has, the studio's own, and the name of any other one. */
function FontPick({ layer, state: { fontFamily } }: Shown) {
  const [isTyping, setTyping] = useState(false);
  const offered = fonts.use((state) => state.offered);
  useEffect(() => {
    readOwnFonts().catch(() => undefined); // the others can be chosen all the same
  }, []);
  // The layer's own font is added last, so the Pick can show one that was typed by hand; the Set
  // keeps it from appearing twice.
  const families = [...new Set([...offered.map(({ family }) => family), fontFamily])];
  const choose = (family: string) => {
    // Choosing '…' only opens the input and leaves the layer alone. For a real font, family and
    // file are written together, so that the file of the former font does not stay behind.
    setTyping(family === ANOTHER);
    if (family === ANOTHER) return;
    const fontFile = offered.find((font) => font.family === family)?.file ?? '';
    setValues(layer.id, { fontFamily: family, fontFile });
  };
  // Enter and leaving the input both end here. If nothing was typed, the present family is chosen
  // again, which closes the input.
  const type = (name: string) => choose(name.trim().slice(0, 100) || fontFamily);
  if (!isTyping) {
    const choices = [...families.map((family) => [family, family] as const), [ANOTHER, 'Another…'] as const];
    return <Pick name="Font" value={fontFamily} choices={choices} set={choose} />;
  }
  return (
    <input
      className="input"
      // biome-ignore lint/a11y/noAutofocus: whoever wants another font types its name next
      autoFocus
      aria-label="Name of the font"
      placeholder="Name, as on the web"
      onBlur={({ target }) => type(target.value)}
      onKeyDown={({ key, currentTarget }) => key === 'Enter' && type(currentTarget.value)}
    />
  );
}
