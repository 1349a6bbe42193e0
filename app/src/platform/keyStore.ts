import type { KeyStore } from './DesktopPlatform.ts';

const absent = () => {
  throw new Error('This computer has no key store');
};

export const noKeyStore: KeyStore = { available: () => false, encrypt: absent, decrypt: absent };
