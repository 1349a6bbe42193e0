/*
 * The form that adds a model by its address. Submitting loads the model first, and one that loads
 * becomes a thing in the plan, named after its file, and closes the form. When anything on that
 * way fails, the form stays open with the address still in it and the error below, ready for
 * another try.
 */
import { type FormEvent, useState } from 'react';
import { wordsOf } from '../shared/api.ts';
import { modelFrom } from './stage/models.ts';
import { add } from './state.ts';

/** "https://example.org/sofas/red%20sofa.glb" is a "red sofa". */
const nameIn = (address: string) => decodeURIComponent(/([^/]+)\.\w+$/.exec(new URL(address).pathname)?.[1] ?? 'Model');

/** A model comes from an address, as one file. */
export function ModelForm({ close }: { close: () => void }) {
  const [address, setAddress] = useState('');
  const [word, setWord] = useState('');
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    setWord('Loading…');
    try {
      // The result isn't used here: waiting for it keeps an address that can't be loaded out of
      // the plan.
      await modelFrom(address);
      add('model', { name: nameIn(address), address });
      close();
    } catch (error) {
      // The sign in front is also what gives the line its warning style.
      setWord(`▲ ${wordsOf(error)}`);
    }
  };
  return (
    <form className="model" onSubmit={submit}>
      <h2>Model from an address</h2>
      <div>
        <input
          className="input"
          type="url"
          required
          // biome-ignore lint/a11y/noAutofocus: it was just opened to be filled
          autoFocus
          aria-label="Address"
          placeholder="https://…/sofa.glb"
          value={address}
          onChange={(event) => setAddress(event.target.value)}
        />
        <button type="submit" className="button">
          Add
        </button>
      </div>
      <small role="status" className={word.startsWith('▲') ? 'warn' : ''}>
        {word || 'A .glb or .gltf file'}
      </small>
    </form>
  );
}
