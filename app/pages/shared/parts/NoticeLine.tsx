import type { ReactNode } from 'react';
import { type Notice, say } from '../notices.ts';

interface Props {
  notice: Notice;
  /** Null for what goes by itself. */
  dismiss?: (() => void) | null;
  /** What else is to be known of it. */
  children?: ReactNode;
}

export const NoticeLine = ({
  notice: { text, problem, action },
  dismiss = () => say(null),
  children = null,
}: Props) => (
  <>
    <span className={problem ? 'warn' : ''}>
      {problem && '▲ '}
      {text}
    </span>{' '}
    {children}{' '}
    {action && (
      <button type="button" className="link" onClick={action.run}>
        {action.label}
      </button>
    )}{' '}
    {dismiss && (
      <button type="button" className="link" onClick={dismiss}>
        Dismiss
      </button>
    )}
  </>
);
