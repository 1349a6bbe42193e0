/*
 * Shows the templates in buckets, finds them by words and puts a clicked one into the rundown as a
 * graphic. Templates and the order of buckets come from the desk store, while the search and the
 * open bucket live only in this component. A search text overrides the bucket, and both adding a
 * template and choosing a bucket clear it again.
 */
import { useState } from 'react';
import { openBeside } from '../../shared/desktop.ts';
import { FindField, NO_SEARCH } from '../../shared/parts/FindField.tsx';
import { bucketsOf, find } from '../model/buckets.ts';
import type { Template } from '../model/templates.ts';
import { Thumb } from '../parts/Thumb.tsx';
import { desk } from '../state/desk.ts';
import { addGraphic } from '../state/rundown/rundown.ts';
import { moveTemplate } from '../state/templates.ts';

/** The template browser: a click, or Enter on a found one, puts a graphic below the selected row. */
export function Templates() {
  const templates = desk.use((state) => state.templates);
  const order = desk.use((state) => state.bucketOrder);
  const [search, setSearch] = useState(NO_SEARCH);
  const [open, setOpen] = useState<string | null>(null);
  const { text, at } = search;

  const buckets = bucketsOf(templates.values(), order);
  // Falls back step by step: the bucket that was opened, then "Standard", then the first. This
  // also covers an opened bucket that no longer exists; without buckets it is undefined and the
  // list is empty.
  const bucket =
    buckets.find(({ name }) => name === open) ?? buckets.find(({ name }) => name === 'Standard') ?? buckets[0];
  // A search goes through the templates of all buckets, not just the open one.
  const shown = text ? find(templates.values(), text) : (bucket?.templates ?? []);

  // Enter may name a place where nothing was found; then the search stays as it is.
  const add = (template: Template | undefined) => {
    if (!template) return;
    setSearch(NO_SEARCH);
    void addGraphic(template);
  };

  // While something is dragged over a template, the browser reveals only the types of its data, so
  // the own type decides whether a drop is allowed. The drop then passes the dragged filename
  // first and the one it landed on second.
  return (
    <div className="templates">
      <FindField
        label="Find a template"
        search={search}
        count={shown.length}
        change={setSearch}
        take={(place) => add(shown[place])}
      />
      <button type="button" className="button" onClick={() => openBeside('/ograf-designer.html', 'torva-designer')}>
        Make one
      </button>
      <div className="buckets">
        {buckets.map(({ name, templates: list }) => (
          <button
            type="button"
            key={name}
            aria-pressed={!text && name === bucket?.name}
            onClick={() => [setSearch(NO_SEARCH), setOpen(name)]}
          >
            <span>{name}</span>
            {list.length}
          </button>
        ))}
      </div>
      <div className="thumbs">
        {shown.map((template, place) => (
          <button
            type="button"
            key={template.filename}
            className={text && place === at ? 'at' : ''}
            title={`Add ${template.name} below the selected row`}
            onClick={() => add(template)}
            draggable
            onDragStart={({ dataTransfer }) => dataTransfer.setData('text/torva-template', template.filename)}
            onDragOver={(event) => event.dataTransfer.types.includes('text/torva-template') && event.preventDefault()}
            onDrop={({ dataTransfer }) => moveTemplate(dataTransfer.getData('text/torva-template'), template.filename)}
          >
            <Thumb template={template} />
            <small>{template.name}</small>
          </button>
        ))}
        {text && !shown.length && <p>No template has these words.</p>}
      </div>
    </div>
  );
}
