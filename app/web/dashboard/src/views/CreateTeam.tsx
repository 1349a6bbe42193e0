/*
 * Asks for a name and a live mode in a dialog that the owner opens through the ref it passes in.
 * Cancel and success both close it through the form's reset event, which also empties the fields.
 * A refusal or failure leaves the dialog open with its entries.
 */
import type { FormEvent, RefObject } from 'react';
import { Button } from '../kit/Button.tsx';
import { Field } from '../kit/Field.tsx';
import { ask } from '../server.ts';

interface Options {
  dialog: RefObject<HTMLDialogElement | null>;
  onCreated(): void;
}

export function CreateTeam({ dialog, onCreated }: Options) {
  const create = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // Taken before the await, since currentTarget is null once the event has been handled.
    const form = event.currentTarget;
    const entered = new FormData(form);
    // An unticked checkbox is missing from the form data, so its presence is the value.
    const body = { name: entered.get('name'), is_live_mode: entered.has('live') };
    try {
      const { isDone } = await ask('/api/teams', { body });
      if (!isDone) return;
      form.reset();
      onCreated();
    } catch (error) {
      console.error('Error creating team:', error);
    }
  };
  return (
    <dialog ref={dialog} className="sheet" aria-labelledby="create-team">
      <form onSubmit={create} onReset={() => dialog.current?.close()}>
        <h2 id="create-team">Create New Team</h2>
        <Field label="Team Name" id="team-name" name="name" dir="auto" placeholder="My Team" required />
        <label className="tick">
          <input type="checkbox" name="live" /> Enable Live Mode (for live broadcasts)
        </label>
        <div className="acts">
          <Button type="submit">Create Team</Button>
          <Button type="reset" variant="outline">
            Cancel
          </Button>
        </div>
      </form>
    </dialog>
  );
}
