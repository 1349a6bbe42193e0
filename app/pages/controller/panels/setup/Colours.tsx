/*
 * Edits the five colours that graphics can take from the operator, keeps sets of them under names,
 * and looks after the list of brand colours. Picked colours live in a draft until they are put to
 * use; a kept set is loaded into that same draft. After each successful change the matching
 * setting is read from the server again. The brand colours load separately, and the rest works
 * without them.
 */
import { type FormEvent, useState } from 'react';
import { defaultColours, type GraphicColours, readColours } from '../../../../shared/graphicColours.ts';
import { post, remove } from '../../../shared/api.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { Delete } from '../../parts/Delete.tsx';
import type { ColourSetting } from '../../state/look.ts';
import { FiveColours } from './FiveColours.tsx';

interface Profile {
  name: string;
  /**
   * Of unknown shape, so it passes through readColours before it becomes a draft.
   */
  colors: unknown;
}

/** The colours of all graphics that take them from the operator, and sets of colours kept under names. */
export function Colours() {
  const [setting, reload] = useLoaded<ColourSetting>('/api/settings/colors');
  const [profiles, reloadProfiles] = useLoaded<{ profiles: Profile[] }>('/api/color-profiles');
  const [brand, reloadBrand] = useLoaded<{ colours: string[] }>('/api/settings/brand-colours');
  // Null means nothing was changed and the stored colours show.
  const [draft, setDraft] = useState<GraphicColours | null>(null);
  const [name, setName] = useState('');
  if (!setting || !profiles) return null;
  // The draft comes first, then the stored colours, then the defaults when none were stored.
  const colours = draft ?? readColours(setting.colors ?? defaultColours);

  const use = async (colors: GraphicColours, enabled: boolean, profileName = name) => {
    const saved = await attempt('The colours were not stored', () =>
      post('/api/settings/colors', { colors, profileName, enabled }),
    );
    if (!saved) return;
    // The reload comes before the draft is dropped, or the former colours would show for a moment.
    await reload();
    // Compares by identity: a draft made while the request ran is another object and stays.
    setDraft((now) => (now === colors ? null : now)); // somebody may have gone on
    note(enabled ? 'Graphics use these colours now' : 'Graphics use their own colours now');
  };
  // Keeps the colours as they show now, draft included, without putting them to use.
  const keep = async (event: FormEvent) => {
    event.preventDefault();
    await attempt('The colours were not kept', () =>
      post('/api/color-profiles', { name: name.trim(), colors: colours }),
    );
    await reloadProfiles();
  };
  const forget = async (profile: string) => {
    // The name is part of the path, so characters such as a slash have to be encoded.
    await attempt('The colours were not deleted', () => remove(`/api/color-profiles/${encodeURIComponent(profile)}`));
    await reloadProfiles();
  };

  // Clicking a kept set fills the draft and the name, and graphics change only with the button
  // above. That button is off when the stored colours are in use and there is no draft, as nothing
  // would change.
  return (
    <>
      <FiveColours colours={colours} set={setDraft} brand={brand?.colours} />
      <div className="line">
        <button
          type="button"
          className="button go"
          disabled={setting.enabled && !draft}
          onClick={() => use(colours, true)}
        >
          Use for all graphics
        </button>
        <button type="button" className="button" disabled={!setting.enabled} onClick={() => use(colours, false)}>
          Leave graphics their own
        </button>
        <small>{setting.enabled ? 'In use' : 'Not in use'}</small>
      </div>
      <form className="line" onSubmit={keep}>
        <input
          className="input"
          placeholder="Name for these colours"
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <button type="submit" className="button" disabled={!name.trim()}>
          Keep
        </button>
      </form>
      <ul className="kept">
        {profiles.profiles.map((profile) => (
          <li key={profile.name}>
            <button type="button" onClick={() => [setDraft(readColours(profile.colors)), setName(profile.name)]}>
              {profile.name}
            </button>
            <Delete remove={() => forget(profile.name)} />
          </li>
        ))}
      </ul>
      {brand && <BrandColours colours={brand.colours} stored={reloadBrand} />}
    </>
  );
}

/** Every colour picker of this page offers them. */
function BrandColours({ colours, stored }: { colours: string[]; stored: () => Promise<void> }) {
  const [picked, setPicked] = useState('#2f5bff');
  const [isStoring, setStoring] = useState(false);
  /** All of them are stored each time: the next change begins with what this one leaves. */
  const store = async (next: string[]) => {
    // Locks the buttons while a list is on its way. Of two colours a and b, removing both at once
    // would send [b] and then [a], and the second would bring a back.
    setStoring(true);
    if (
      await attempt('The brand colours were not stored', () => post('/api/settings/brand-colours', { colours: next }))
    )
      await stored();
    // Unlocked after the fresh list has come in, and after a failure as well.
    setStoring(false);
  };
  // A colour that is in the list already can't be added: it serves as the key of its button, and
  // removing it would take out both.
  return (
    <div className="line wrap brand">
      <span className="label">Brand colours</span>
      {colours.map((colour) => (
        <button
          type="button"
          key={colour}
          title={`Remove ${colour}`}
          disabled={isStoring}
          style={{ background: colour }}
          onClick={() => store(colours.filter((each) => each !== colour))}
        />
      ))}
      <input
        type="color"
        aria-label="New brand colour"
        value={picked}
        onChange={(event) => setPicked(event.target.value)}
      />
      <button
        type="button"
        className="link"
        disabled={isStoring || colours.includes(picked)}
        onClick={() => store([...colours, picked])}
      >
        Add
      </button>
    </div>
  );
}
