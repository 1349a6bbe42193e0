import { Button } from '../../kit/Button.tsx';
import { Field } from '../../kit/Field.tsx';
import { Choice } from '../../views/Choice.tsx';
import { Modal, type ModalState } from './Modal.tsx';

/** Nothing reads these settings yet. */
export const ControllerSettingsDialog = (state: ModalState) => (
  <Modal title="Settings" {...state}>
    <Choice title="Auto-save changes" about="Automatically save playlist changes" isOn />
    <Choice title="Show keyboard hints" about="Display keyboard shortcuts" isOn />
    <Field label="Default duration (seconds)" id="default-duration" type="number" min={1} max={60} defaultValue={5} />
    <div className="acts">
      <Button onClick={state.onClose}>Done</Button>
    </div>
  </Modal>
);
