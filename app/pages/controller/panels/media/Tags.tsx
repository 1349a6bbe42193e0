import type { ReactNode } from 'react';
import type { MediaQuickFilter } from '../../../../shared/mediaCatalog.ts';

interface Props {
  /** Stands before them. */
  children: ReactNode;
  tags: readonly MediaQuickFilter[];
  /** What was typed. */
  text: string;
  change: (text: string) => void;
}

/** The frequent tags, in place of the filters while somebody searches. */
export function Tags({ tags, text, change, children }: Props) {
  const words = text.split(/\s+/).filter(Boolean);
  const isWanted = (tag: string) => words.some((word) => word.toLowerCase() === `#${tag.toLowerCase()}`);
  const choose = (tag: string) => {
    const isThere = isWanted(tag);
    // A tag that was begun is finished by its key.
    const others = words.filter((word) => !`#${tag}`.toLowerCase().startsWith(word.toLowerCase()));
    change([...others, ...(isThere ? [] : [`#${tag}`])].map((word) => `${word} `).join(''));
  };
  return (
    <div className="filters tags">
      {children}
      {tags.map(({ tag, count }) => (
        <button type="button" key={tag} aria-pressed={isWanted(tag)} onClick={() => choose(tag)}>
          #{tag} {count}
        </button>
      ))}
    </div>
  );
}
