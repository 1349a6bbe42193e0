/*
 * Chooses the font for all graphics, and adds or deletes font files. The files and the chosen font
 * are loaded separately and linked only by address: the setting stores the address of a file, and
 * a row counts as chosen when its own address is the same.
 */
import type { GraphicFont } from '../../../../shared/graphicPage.ts';
import { post, upload } from '../../../shared/api.ts';
import { attempt, note } from '../../../shared/notices.ts';
import { useLoaded } from '../../../shared/useLoaded.ts';
import { Delete } from '../../parts/Delete.tsx';
import { FileButton } from '../../parts/FileButton.tsx';

interface FontFile {
  name: string;
  filename: string;
}

/** One font for all graphics: their own, or a file of the operator's. */
export function Fonts() {
  const [fonts, reloadFonts] = useLoaded<{ fonts: FontFile[] }>('/api/fonts');
  const [setting, reload] = useLoaded<{ font?: GraphicFont | null }>('/api/settings/font');
  const [me] = useLoaded<{ user: { id: number } }>('/api/auth/me');
  // The user is needed as well, because the address of a file contains the user's id.
  if (!fonts || !setting || !me) return null;

  const used = setting.font?.file;
  // For user 7 and 'My Font.ttf' this gives '/fonts/user_7/My%20Font.ttf'. The same string is
  // stored and compared, so a change in how it is built would leave a font that was chosen before
  // unmarked.
  const addressOf = ({ filename }: FontFile) => `/fonts/user_${me.user.id}/${encodeURIComponent(filename)}`;
  // Null returns to the graphics' own font. The setting is read again before the note appears, so
  // the pressed button already agrees with it.
  const use = async (font: GraphicFont | null) => {
    if (!(await attempt('The font was not stored', () => post('/api/settings/font', { font })))) return;
    await reload();
    note(font ? `Graphics are set in ${font.family} now` : 'Graphics use their own font now');
  };
  const add = async (font: File) => {
    if (await attempt('The font was not added', () => upload('/api/fonts/upload', { font }))) await reloadFonts();
  };
  const forget = async (font: FontFile) => {
    if (!(await attempt('The font was not deleted', () => post('/api/fonts/delete', font)))) return;
    // Without this the setting would go on pointing to the deleted file. It runs only once the
    // deletion has succeeded.
    if (used === addressOf(font)) await use(null);
    await reloadFonts();
  };

  return (
    <>
      <ul className="kept">
        <li>
          <button type="button" aria-pressed={!setting.font} onClick={() => use(null)}>
            The graphics’ own
          </button>
        </li>
        {fonts.fonts.map((font) => (
          <li key={font.filename}>
            <button
              type="button"
              aria-pressed={used === addressOf(font)}
              onClick={() => use({ family: font.name, file: addressOf(font) })}
            >
              {font.name}
            </button>
            <Delete remove={() => forget(font)} />
          </li>
        ))}
      </ul>
      <div className="line">
        <FileButton label="Add a font file" accept=".ttf,.otf,.woff,.woff2" choose={add} />
        <small>TTF, OTF, WOFF or WOFF2</small>
      </div>
    </>
  );
}
