/*
 * Holds the answers of the short form, previews them and posts them to the library. Edits from the
 * name field, Lines and Looks go through change, which also takes back the saved note and the
 * refusal. Saving ends in one of two states, savedAt or refusal, and these choose the footer's
 * text and button. The shared bench is told whether there are unsaved changes.
 */
import { useRef, useState } from 'react';
import { MOST_FIELDS } from '../../../shared/designer/simpleGraphic.ts';
import { slugOf } from '../../../shared/designer/slug.ts';
import { ApiError, post, wordsOf } from '../../shared/api.ts';
import { timeOfDay } from '../../shared/time.ts';
import { bench, take } from '../bench.ts';
import { TopBar } from '../TopBar.tsx';
import { type Form, graphicOf, newForm } from './form.ts';
import { Lines } from './Lines.tsx';
import { Looks } from './Looks.tsx';
import { Pictures } from './Pictures.tsx';
import './form.css';

interface Refusal {
  words: string;
  /** Another name helps. */
  isName: boolean;
}

/** A graphic from a few answers: what stands in it, and how it looks. */
export function ShortForm() {
  const [form, setForm] = useState(newForm);
  // The save function keeps seeing the form of the render it was made in. This ref is renewed with
  // every render, so after the wait it tells whether that form is still the current one.
  const latest = useRef(form);
  latest.current = form;
  const [savedAt, setSavedAt] = useState<number | null>(null);
  const [isSaving, setSaving] = useState(false);
  const [refusal, setRefusal] = useState<Refusal | null>(null);

  const change = (patch: Partial<Form>) => {
    // Merges one level deep: a patch replaces lines or colours as a whole, so the caller has to
    // hand over the full value. The result is a new object even if the text ends up the same,
    // which is what the comparison in save relies on.
    setForm((before) => ({ ...before, ...patch }));
    setSavedAt(null);
    setRefusal(null);
    bench.set({ isChanged: true });
  };
  const save = async () => {
    setSaving(true);
    try {
      await addToLibrary(form);
      // What was typed meanwhile isn't in the library.
      if (latest.current === form) {
        setSavedAt(Date.now());
        // Here leave holds the close function that main.tsx got from holdWindow; with nothing left
        // to lose it is dropped.
        bench.set({ isChanged: false, leave: null });
      }
    } catch (error) {
      // A 400 or 409 puts the words beside the name and marks it invalid. Another failure, such as
      // a 500, shows them in the footer instead.
      const isName = error instanceof ApiError && [400, 409].includes(error.status);
      // The server knows the graphic by its folder.
      setRefusal({ words: wordsOf(error).replace(`"${slugOf(form.name)}"`, `"${form.name.trim()}"`), isName });
    }
    // Reached after a failure too, since the catch doesn't throw again; otherwise the button would
    // stay disabled.
    setSaving(false);
  };

  return (
    <div className="short-form">
      <TopBar
        title="New from a short form"
        state={savedAt ? `In the library since ${timeOfDay(savedAt)}` : 'Not saved yet'}
      />
      <Pictures graphic={graphicOf(form)} />
      <section className="panel">
        <h1>A simple graphic</h1>
        <label className="line">
          <span>Name</span>
          <input
            className="input"
            // biome-ignore lint/a11y/noAutofocus: the first thing that the form asks
            autoFocus
            dir="auto"
            placeholder="Name in the library"
            maxLength={100}
            aria-invalid={refusal?.isName ?? false}
            value={form.name}
            onChange={({ target }) => change({ name: target.value })}
          />
          {refusal?.isName && <Warning words={refusal.words} />}
        </label>
        <Lines lines={form.lines} most={MOST_FIELDS} set={(lines) => change({ lines })} />
        <Looks form={form} change={change} />
        <footer>
          {savedAt ? (
            <p className="note">
              <b dir="auto">{form.name}</b> is in the library, under Templates.
            </p>
          ) : refusal && !refusal.isName ? (
            <Warning words={refusal.words} />
          ) : (
            <p className="note">Goes into the library as it is. To change it later, make it anew.</p>
          )}
          {savedAt ? (
            <button type="button" className="button go" onClick={() => take({ view: 'form' })}>
              Make another
            </button>
          ) : (
            <button type="button" className="button go" disabled={!form.name.trim() || isSaving} onClick={save}>
              Add to library
            </button>
          )}
        </footer>
      </section>
    </div>
  );
}

const Warning = ({ words }: { words: string }) => (
  <p className="note warn" role="alert">
    ▲ {words}
  </p>
);

function addToLibrary(form: Form): Promise<unknown> {
  const { name, seconds } = form;
  // Sends the graphic made from the form, not the form itself, so the keys of the lines stay here.
  // An emptied duration goes out as 0.
  return post('/api/v1/ograf/graphics', { ...graphicOf(form), name, slug: slugOf(name), defaultDuration: seconds });
}
