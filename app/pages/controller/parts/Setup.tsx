import { setupPages } from '../panels/setup/index.ts';
import { desk } from '../state/desk.ts';

/** Covers the form and the dock; the rundown, the tallies and the bottom row go on working beside it. */
export function Setup() {
  const open = desk.use((state) => state.setupPage);
  const { Page } = setupPages.find(({ title }) => title === open)!;
  return (
    <section className="sheet setup" aria-label="Set up">
      <nav>
        {setupPages.map(({ title }) => (
          <button
            type="button"
            key={title}
            aria-pressed={title === open}
            onClick={() => desk.set({ setupPage: title })}
          >
            {title}
          </button>
        ))}
        <button type="button" className="close" onClick={() => desk.set({ sheet: null })}>
          Close
        </button>
      </nav>
      <div className="page">
        <Page />
      </div>
    </section>
  );
}
