/*
 * Turns a pasted list of names into playlist items of one template. The names are worked out from
 * the text in each render, so the count, the disabled button and the inserted rows agree.
 * Inserting hands template and names to `insertRows`, empties the text and closes the dialog.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Label } from '../../kit/Field.tsx';
import { Select } from '../../kit/Select.tsx';
import { TEMPLATE_CATALOG } from '../catalog.ts';
import { Modal, type ModalState } from './Modal.tsx';

interface Options extends ModalState {
  insertRows(template: string, names: string[]): void;
}

export function InsertMultipleDialog({ insertRows, ...state }: Options) {
  const [template, setTemplate] = useState('Bug');
  const [text, setText] = useState('');
  // Blank lines are dropped, but the others keep their spaces: "Ada", an empty line and " Ben"
  // give 2 names, the second still with its space.
  const names = text.split('\n').filter((line) => line.trim());
  const insert = () => {
    insertRows(template, names);
    // Cancelling doesn't come through here and leaves the text alone.
    setText('');
    state.onClose();
  };
  return (
    <Modal title="Insert Multiple Items" {...state}>
      <div className="f">
        <Label htmlFor="insert-template">Template</Label>
        <Select id="insert-template" options={TEMPLATE_CATALOG} value={template} onPick={setTemplate} />
      </div>
      <div className="f">
        <Label htmlFor="insert-names">Names (one per line)</Label>
        <textarea
          id="insert-names"
          className="input mono"
          dir="auto"
          rows={7}
          placeholder={'Ada Example\nNikolas Sample\nHanako Mustermann'}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </div>
      <p className="about">{names.length} items</p>
      <div className="acts">
        <Button disabled={!names.length} onClick={insert}>
          Insert
        </Button>
        <Button variant="secondary" onClick={state.onClose}>
          Cancel
        </Button>
      </div>
    </Modal>
  );
}
