/*
 * Shows the white and the colour logo, each with buttons to add, replace or delete it. The
 * addresses come from the look in the shared desk state, so an upload or deletion becomes visible
 * only through loadLook.
 */
import { post, upload } from '../../../shared/api.ts';
import { attempt } from '../../../shared/notices.ts';
import { Delete } from '../../parts/Delete.tsx';
import { FileButton } from '../../parts/FileButton.tsx';
import { desk } from '../../state/desk.ts';
import { type LogoType, loadLook } from '../../state/look.ts';

/** The logo that opening and closing graphics show, for dark and for light grounds. */
export function Logos() {
  const { standardLogoWhiteUrl, standardLogoRgbUrl } = desk.use((state) => state.look);
  return (
    <div className="logos">
      <Logo type="white" title="White logo" url={standardLogoWhiteUrl} />
      <Logo type="rgb" title="Colour logo" url={standardLogoRgbUrl} />
    </div>
  );
}

/**
 * The type does two jobs: it tells the server which logo is meant, and it is the class of the
 * figure. A null url means that there is none, so the delete button is left out.
 */
function Logo({ type, title, url }: { type: LogoType; title: string; url: string | null }) {
  const add = async (logo: File) => {
    if (await attempt('The logo was not added', () => upload('/api/logos/upload', { type, logo }))) await loadLook();
  };
  const forget = async () => {
    // The look is read again only after success; otherwise the logo shown stays.
    if (await attempt('The logo was not deleted', () => post('/api/logos/delete', { type }))) await loadLook();
  };
  return (
    <figure className={type}>
      <div className="mon">{url ? <img src={url} alt={title} /> : <small>None</small>}</div>
      <figcaption>
        <b>{title}</b>
        <FileButton label={url ? 'Replace' : 'Add a PNG'} accept=".png" choose={add} />
        {url && <Delete remove={forget} />}
      </figcaption>
    </figure>
  );
}
