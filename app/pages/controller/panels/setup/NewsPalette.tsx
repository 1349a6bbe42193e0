/*
 * Edits the palette that the News graphics of a rundown share. Changes gather in a local draft,
 * which covers the stored colours until the operator saves it.
 */
import { useState } from 'react';
import type { GraphicColours } from '../../../../shared/graphicColours.ts';
import { readColours } from '../../../../shared/graphicColours.ts';
import { post } from '../../../shared/api.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { FiveColours } from './FiveColours.tsx';

/** One palette for each rundown: the four News graphics of a show share it. */
export function NewsPalette() {
  const [stored, reload] = useLoaded<{ colours: unknown }>('/api/settings/news-suite-package');
  // Null means that nothing was changed here: the stored colours show and the button is disabled.
  const [draft, setDraft] = useState<GraphicColours | null>(null);
  if (!stored) return null;
  const colours = draft ?? readColours(stored.colours);
  const save = async () => {
    const stored = () => post('/api/settings/news-suite-package', { colours });
    if (!(await attempt('The palette was not stored', stored))) return;
    // Must come before the draft is dropped, or the old stored colours would show until the new
    // ones arrive. The draft goes only if it is still the object that this save began with.
    await reload();
    setDraft((now) => (now === draft ? null : now)); // somebody may have gone on
    note('The News graphics of this rundown use this palette');
  };
  return (
    <>
      <FiveColours colours={colours} set={setDraft} />
      <div className="line">
        <button type="button" className="button go" disabled={!draft} onClick={save}>
          Use in this rundown
        </button>
        <small>News headline, spotlight, ticker and badge</small>
      </div>
    </>
  );
}
