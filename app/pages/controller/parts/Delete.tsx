import type { ReactNode } from 'react';
import { AskingButton } from '../../shared/parts/AskingButton.tsx';

interface Props {
  remove: () => void;
  /** How many things go together. */
  count?: number;
  className?: string;
  /** Asks in other words than "Delete for good". */
  question?: string;
  /** Stands in the button before the first press. */
  children?: ReactNode;
}

/** Deletes at the second press. */
export const Delete = ({ remove, count = 1, className = 'link', question, children = 'Delete' }: Props) => (
  <AskingButton
    run={remove}
    className={className}
    label={typeof children === 'string' ? undefined : 'Delete'}
    question={question ?? `Delete ${count > 1 ? `all ${count} ` : ''}for good`}
  >
    {children}
  </AskingButton>
);
