import type { ReactNode } from 'react';

interface Props {
  /** What can be found here: "a template". */
  what: string;
  hint: string;
  wanted: string;
  setWanted: (wanted: string) => void;
  /** Where the things come from, when there is a choice. */
  sources?: ReactNode;
  children: ReactNode;
}

/** A sheet with things to take into the drawing, beside the tool that opened it. */
export function Shelf({ what, hint, wanted, setWanted, sources, children }: Props) {
  return (
    <div className={sources ? 'sheet shelf sourced' : 'sheet shelf'}>
      <div className="find">
        <input
          className="input"
          // biome-ignore lint/a11y/noAutofocus: whoever opens the sheet looks for something
          autoFocus
          placeholder={`Find ${what}`}
          aria-label={`Find ${what}`}
          value={wanted}
          onChange={({ target }) => setWanted(target.value)}
        />
        <small>{hint}</small>
      </div>
      {sources}
      <div className="things">{children}</div>
    </div>
  );
}

interface ThingProps {
  name: string;
  about?: string;
  picture: string;
  take: () => void;
}

export const Thing = ({ name, about, picture, take }: ThingProps) => (
  <button type="button" onClick={take} title={name}>
    <i style={picture ? { backgroundImage: `url(${JSON.stringify(picture)})` } : {}} />
    <span dir="auto">{name}</span>
    {about && <small>{about}</small>}
  </button>
);
