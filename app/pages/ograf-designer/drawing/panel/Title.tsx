import type { DesignerDocument } from '../../../../shared/designer/document.ts';
import { Line } from './fields.tsx';

export type TitleWords = Pick<DesignerDocument, 'name' | 'description'>;

interface Props extends TitleWords {
  write: (words: Partial<TitleWords>) => void;
  /** Why the name can't be taken. */
  refusal?: string;
  isAsked?: boolean;
}

/** What a graphic is called in the library, and what is said about it there. */
export function Title({ name, description, write, refusal = '', isAsked = false }: Props) {
  return (
    <>
      <Line label="Name">
        <input
          className="input"
          // biome-ignore lint/a11y/noAutofocus: where it is asked for, it is the one thing that is missing
          autoFocus={isAsked}
          dir="auto"
          aria-label="Name"
          aria-invalid={refusal !== ''}
          placeholder="Name in the library"
          maxLength={100}
          value={name}
          onChange={({ target }) => write({ name: target.value })}
        />
      </Line>
      {refusal && (
        <p className="note warn" role="alert">
          ▲ {refusal}
        </p>
      )}
      <Line label="About">
        <input
          className="input"
          dir="auto"
          aria-label="About"
          placeholder="Optional"
          maxLength={300}
          value={description}
          onChange={({ target }) => write({ description: target.value })}
        />
      </Line>
    </>
  );
}
