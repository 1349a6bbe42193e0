import type { ReactNode } from 'react';
import { useCloseOutside } from '../shared/useCloseOutside.ts';
import { bench, lossOf } from './bench.ts';
import { Opener } from './Opener.tsx';

interface Props {
  /** What the work is called. */
  title: string;
  /** Whether and when it was saved. */
  state: ReactNode;
  /** More for the menu below the title. */
  more?: ReactNode;
  /** The keys at the right. */
  children?: ReactNode;
}

const setOpen = (isOpening: boolean) => bench.set({ isOpening });

/** Every view begins with it: the name of the work, which opens another, and how far it is saved. */
export function TopBar({ title, state, more, children }: Props) {
  const { leave, isOpening: isOpen } = bench.use((now) => now);
  useCloseOutside(isOpen, () => setOpen(false), '.opener, .title');
  return (
    <header className="top">
      <button type="button" className="title" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <span dir="auto">{title}</span>
      </button>
      {leave ? (
        <p className="leave" role="alert">
          ▲ {lossOf()}
          <button type="button" className="link" onClick={leave}>
            Leave it all the same
          </button>
          <button type="button" className="link" onClick={() => bench.set({ leave: null })}>
            Stay
          </button>
        </p>
      ) : (
        <small role="status">{state}</small>
      )}
      <div className="keys">{children}</div>
      {isOpen && <Opener close={() => setOpen(false)}>{more}</Opener>}
    </header>
  );
}
