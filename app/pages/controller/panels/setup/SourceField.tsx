/**
 * A labelled text input that keeps nothing itself: each edit goes out through `change`, and the
 * caller has to hand it back as `value`, or the old text stays.
 */
interface Props {
  label: string;
  value: string;
  change: (text: string) => void;
  placeholder?: string;
  isSecret?: boolean;
  isRequired?: boolean;
  isLocked?: boolean | undefined;
}

export const SourceField = ({ label, value, change, placeholder, isSecret, isRequired, isLocked }: Props) => (
  <label>
    <span>{label}</span>
    <input
      className="input"
      type={isSecret ? 'password' : 'text'}
      autoComplete="off"
      required={isRequired}
      disabled={isLocked}
      placeholder={placeholder}
      value={value}
      onChange={({ target }) => change(target.value)}
    />
  </label>
);
