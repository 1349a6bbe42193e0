import { take } from '../bench.ts';
import { TopBar } from '../TopBar.tsx';

/** A graphic that is drawn by hand. */
export function Drawing({ graphic }: { graphic: string | null }) {
  return (
    <>
      <TopBar title={graphic ?? 'New graphic'} state="Not saved yet" />
      <main className="empty">
        <h1>An empty graphic</h1>
        <button type="button" className="button" onClick={() => take({ view: 'form' })}>
          Fill in a short form
        </button>
      </main>
    </>
  );
}
