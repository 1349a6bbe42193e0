export type KeyNames = readonly [caps: readonly string[], does: string][];

interface Props {
  keys: KeyNames;
  /** How the page has it look. */
  className: string;
}

/** What each key of a page does. */
export const KeySheet = ({ keys, className }: Props) => (
  <div className={`sheet ${className}`}>
    <dl>
      {keys.map(([caps, does]) => (
        <div key={does}>
          <dt>
            {caps.map((cap) => (
              <kbd key={cap}>{cap}</kbd>
            ))}
          </dt>
          <dd>{does}</dd>
        </div>
      ))}
    </dl>
  </div>
);
