/*
 * Offers the saved projects as buttons, or a note when there are none. Picking one passes its id
 * to `onLoad` and closes the dialog; cancelling only closes it.
 */
import { FolderOpen } from 'lucide-react';
import { Button } from '../../kit/Button.tsx';
import { Modal, type ModalState } from './Modal.tsx';

export interface SavedProjectEntry {
  id: string;
  name: string;
  /**
   * Shown as it comes, so it has to be readable text already.
   */
  date: string;
}

interface Options extends ModalState {
  projects: SavedProjectEntry[];
  onLoad(id: string): void;
}

export function LoadProjectDialog({ projects, onLoad, ...state }: Options) {
  const load = (id: string) => {
    // Comes before the closing, so if it throws, the dialog stays open.
    onLoad(id);
    state.onClose();
  };
  return (
    <Modal title="Load Project" {...state}>
      {projects.length ? (
        <ul className="projects">
          {projects.map(({ id, name, date }) => (
            <li key={id}>
              <button type="button" onClick={() => load(id)}>
                <b>{name}</b>
                <small>{date}</small>
              </button>
            </li>
          ))}
        </ul>
      ) : (
        <p className="no-projects">
          <FolderOpen size={32} />
          No saved projects found.
        </p>
      )}
      <div className="acts">
        <Button variant="secondary" onClick={state.onClose}>
          Cancel
        </Button>
      </div>
    </Modal>
  );
}
