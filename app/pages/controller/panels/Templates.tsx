import { type KeyboardEvent, useState } from 'react';
import { bucketsOf, find } from '../model/buckets.ts';
import type { Template } from '../model/templates.ts';
import { Thumb } from '../parts/Thumb.tsx';
import { desk } from '../state/desk.ts';
import { addGraphic } from '../state/rundown.ts';
import { moveTemplate } from '../state/templates.ts';

/** The template browser: a click, or Enter on a found one, puts a graphic below the selected row. */
export function Templates() {
  const templates = desk.use((state) => state.templates);
  const order = desk.use((state) => state.bucketOrder);
  const [text, setText] = useState('');
  const [open, setOpen] = useState<string | null>(null);
  const [at, setAt] = useState(0);

  const buckets = bucketsOf(templates.values(), order);
  const bucket =
    buckets.find(({ name }) => name === open) ?? buckets.find(({ name }) => name === 'Standard') ?? buckets[0];
  const shown = text ? find(templates.values(), text) : (bucket?.templates ?? []);

  const add = (template: Template | undefined) => {
    if (!template) return;
    setText('');
    void addGraphic(template);
  };
  const typed = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowDown') setAt(Math.min(at + 1, shown.length - 1));
    if (key === 'ArrowUp') setAt(Math.max(at - 1, 0));
    if (key === 'Enter') add(shown[at]);
  };

  return (
    <div className="templates">
      <input
        className="input find"
        placeholder="Find a template"
        aria-label="Find a template"
        data-find
        value={text}
        onChange={(event) => {
          setText(event.target.value);
          setAt(0);
        }}
        onKeyDown={typed}
      />
      <div className="buckets">
        {buckets.map(({ name, templates: list }) => (
          <button
            type="button"
            key={name}
            aria-pressed={!text && name === bucket?.name}
            onClick={() => [setText(''), setOpen(name)]}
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
