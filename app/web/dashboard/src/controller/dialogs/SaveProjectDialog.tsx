/*
 * Asks for a project name and hands it to `onSave`, then empties the field and closes. Cancelling
 * leaves the typed name in state, so it is there again at the next opening.
 */
import { type FormEvent, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Field } from '../../kit/Field.tsx';
import { Modal, type ModalState } from './Modal.tsx';

export function SaveProjectDialog({ onSave, ...state }: ModalState & { onSave(name: string): void }) {
  const [name, setName] = useState('');
  const isBlank = !name.trim();
  // Without `preventDefault` the browser would submit the form itself and reload the page. The
  // blank test trims but the name goes out as typed: "  " is refused, " Show " keeps its spaces.
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (isBlank) return;
    onSave(name);
    setName('');
    state.onClose();
  };
  return (
    <Modal title="Save Project" {...state}>
      <form onSubmit={save}>
        <Field
          label="Project Name"
          id="project-name"
          dir="auto"
          placeholder="My Playlist Project"
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <div className="acts">
          <Button type="submit" disabled={isBlank}>
            Save
          </Button>
          <Button variant="secondary" onClick={state.onClose}>
            Cancel
          </Button>
        </div>
      </form>
    </Modal>
  );
}
