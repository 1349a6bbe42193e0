import { setTimeout as pause } from 'node:timers/promises';
import type { DesktopPlatform, KeyStore } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import { keepAccount } from './account.ts';
import type { HostedService } from './hosted/hostedService.ts';
import type { LocalServer } from './LocalServer.ts';
import type { OwnService } from './ownService/OwnService.ts';
import { signedInSession } from './signedOut.ts';

interface Start {
  platform: Pick<DesktopPlatform, 'hasScreen' | 'keyStore'>;
  hosted: HostedService;
  server: LocalServer;
  isQuitting(): boolean;
}

const RETRY_MS = 2000;

/** Says in the terminal who the first account is, where the website is and, without a screen, where the controller is. */
export async function greetInTerminal({ platform, hosted, server, isQuitting }: Start): Promise<void> {
  const told = tellWebsite(hosted);
  told.catch(() => {}); // the log says why
  if (platform.hasScreen) return;
  for (let reason = ''; !isQuitting(); await pause(RETRY_MS)) {
    try {
      await signInByItself(hosted.own, platform.keyStore);
      await server.start();
      say(`The controller is at http://127.0.0.1:${server.port}/controller`);
      // the service of this computer may have waited for the same
      void told.catch(() => tellWebsite(hosted)).catch(() => {});
      return;
    } catch (error) {
      if (messageOf(error) !== reason) say(`The controller can't open yet: ${messageOf(error)}`, 'It is tried again.');
      reason = messageOf(error);
    }
  }
}

async function tellWebsite({ own, address }: HostedService): Promise<void> {
  const { website } = await address();
  const { firstAccount, trouble } = (await own?.ready()) ?? {};
  if (trouble) say(`Of accounts and teams: ${trouble.title}`, trouble.message);
  say(`The website, for accounts and teams, is at ${website}`, ...(firstAccount ? credentials(firstAccount) : []));
}

const credentials = ({ email, password }: { email: string; password: string }) => [
  'Its first account, shown this once:',
  `  E-mail    ${email}`,
  `  Password  ${password}`,
];

/** Where there is no screen to sign in on, the first account of the own service is the operator. */
async function signInByItself(own: OwnService | null, keyStore: KeyStore): Promise<void> {
  if (signedInSession()) return;
  if (!own) throw new Error('nobody is signed in, and there is no screen to sign in on');
  const { operator } = await own.ready();
  keepAccount(operator, keyStore);
}

function say(...lines: string[]): void {
  console.log(`\n${lines.join('\n')}\n`);
}
