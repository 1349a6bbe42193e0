/*
 * Draws one notice, with its action if it has one and a button to dismiss it.
 */
import { type Notice, say } from '../notices.ts';

interface Props {
  notice: Notice;
  /**
   * Without it the button clears the foot line, so a notice kept elsewhere must bring its own.
   */
  dismiss?: () => void;
}

export const NoticeLine = ({ notice: { text, problem, action }, dismiss = () => say(null) }: Props) => (
  <>
    <span className={problem ? 'warn' : ''}>
      {problem && '▲ '}
      {text}
    </span>{' '}
    {action && (
      <button type="button" className="link" onClick={action.run}>
        {action.label}
      </button>
    )}{' '}
    <button type="button" className="link" onClick={dismiss}>
      Dismiss
    </button>
  </>
);
