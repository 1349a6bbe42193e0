import type { SourceType } from '../../../../shared/media.ts';
import type { Connection } from '../../../shared/media/connections.ts';
import { SourceField } from './SourceField.tsx';

export interface Credentials {
  user: string;
  password: string;
}

export const NOTHING: Credentials = { user: '', password: '' };

const WITH_USER: readonly SourceType[] = ['tricaster', 'record_library'];
const WITH_TOKEN: readonly SourceType[] = ['media_server'];

/** As sources keep them; empty when nothing was entered. */
export const authOf = ({ user, password }: Credentials) => (user && password ? `${user}:${password}` : password);

interface Props {
  sourceType: SourceType;
  stored: Connection | undefined;
  credentials: Credentials;
  change: (credentials: Credentials) => void;
}

/** User and password are stored as one, and nobody knows the stored password: neither is changed alone. */
export function SignIn({ sourceType, stored, credentials, change }: Props) {
  const { user, password } = credentials;
  const isLibrary = sourceType === 'record_library';
  // A library can't be without them, and those that can't be read any more are entered anew.
  const isNeeded = isLibrary && !stored?.recordRoute;
  const about = { isLocked: stored?.recordRoute?.locked, placeholder: stored && !isNeeded ? 'Unchanged' : '' };
  const setPassword = (text: string) => change({ user, password: text });
  if (WITH_TOKEN.includes(sourceType)) {
    return <SourceField label="Access token" value={password} change={setPassword} isSecret {...about} />;
  }
  if (!WITH_USER.includes(sourceType)) return null;
  return (
    <>
      <SourceField
        label="User"
        value={user}
        change={(text) => change({ user: text, password })}
        isRequired={isNeeded || (isLibrary && password !== '')}
        {...about}
      />
      <SourceField
        label="Password"
        value={password}
        change={setPassword}
        isRequired={isNeeded || user !== ''}
        isSecret
        {...about}
      />
    </>
  );
}
