/*
 * Edits the lines of text that go on screen, between one and a given maximum. The list belongs to
 * the parent: each edit, addition or removal passes a new array to set, and only the key of the
 * latest addition is kept here, to put the cursor into its text.
 */
import { useState } from 'react';
import type { Line } from './form.ts';

interface Props {
  lines: Line[];
  most: number;
  set: (lines: Line[]) => void;
}

/** One line on screen for each; its label is what the operator reads beside the field. */
export function Lines({ lines, most, set }: Props) {
  const [added, setAdded] = useState(0);
  // Lines are matched by key and keep their place, so edits don't depend on the index.
  const change = (changed: Line) => set(lines.map((line) => (line.key === changed.key ? changed : line)));
  const add = () => {
    const key = Math.max(...lines.map((line) => line.key)) + 1;
    setAdded(key);
    set([...lines, { key, label: `Line ${lines.length + 1}`, text: '' }]);
  };
  return (
    <div className="lines">
      <h2>On screen, one line each</h2>
      <ul>
        {lines.map((line, i) => (
          <li key={line.key}>
            <input
              className="input"
              dir="auto"
              aria-label={`Label of line ${i + 1}`}
              value={line.label}
              onChange={({ target }) => change({ ...line, label: target.value })}
            />
            <input
              className="input"
              // biome-ignore lint/a11y/noAutofocus: whoever adds a line writes into it next
              autoFocus={line.key === added}
              dir="auto"
              aria-label={`Text of line ${i + 1}`}
              value={line.text}
              onChange={({ target }) => change({ ...line, text: target.value })}
            />
            <button
              type="button"
              aria-label={`Remove line ${i + 1}`}
              disabled={lines.length === 1}
              onClick={() => set(lines.filter(({ key }) => key !== line.key))}
            >
              ✕
            </button>
          </li>
        ))}
      </ul>
      <div className="more">
        <button type="button" className="link" disabled={lines.length === most} onClick={add}>
          Add a line
        </button>
        <small>
          {lines.length} of {most}
        </small>
      </div>
    </div>
  );
}
