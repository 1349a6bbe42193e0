/*
 * Answers the pages' requests to sign in, sign out, try a failed start again and change the
 * password. A sign-in asks the hosted service first, ends what ran for a different account, stores
 * the new session and then enters the controller. The stored session is what the handlers share:
 * it outlasts a failed start, so the sign-in page can name the account and try again without a
 * password. Signing out and changing accounts both go through `endAccount`, which has to finish
 * before another session is written.
 */
import type { DesktopRequests } from '../../shared/desktop.ts';
import { isSoundPage } from '../ndi/soundPages.ts';
import type { Answer, DesktopPlatform, DesktopWindow, KeyStore, Sender } from '../platform/DesktopPlatform.ts';
import { messageOf } from '../utils/errors.ts';
import { asText, isRecord, recordOf } from '../utils/looseValues.ts';
import { clearDesktopSession, readDesktopSession, writeDesktopSession } from './desktopSession.ts';
import { extractSessionCookie } from './hosted/cookies.ts';
import type { HostedService } from './hosted/hostedService.ts';
import type { Requester } from './hosted/jsonClient.ts';
import { setNewPassword } from './newPassword.ts';
import { setDesktopSignedOut, signedInSession } from './signedOut.ts';
import { SIGN_IN_PAGE } from './Windows.ts';

export interface SignInShell {
  readonly platform: Pick<DesktopPlatform, 'handle' | 'keyStore' | 'windows'>;
  readonly hosted: HostedService;
  /**
   * Null while no such window is open; then there is no storage to clear.
   */
  controllerWindow(): DesktopWindow | null;
  /** Throws unless the page is the controller. */
  assertTrustedLocalControllerIpc(from: Sender): void;
  /** Takes everything off the outputs of the account that is signed in. */
  endShow(): void;
  /** Takes whoever is signed in to the controller, and starts the server for it unless that runs. */
  enter(): Promise<void>;
  /** Why that failed. */
  failure(): string;
  showSignInWindow(): Promise<unknown>;
  stopRtmpBroadcastService(): Promise<void>;
  stopNdiService(): Promise<void>;
}

/** Somebody whom the hosted service knows. */
export interface HostedAccount {
  /**
   * These come from the network unchecked, hence `unknown`; `keepAccount` converts them before
   * they are stored.
   */
  user: { id?: unknown; email?: unknown; name?: unknown; render_token?: unknown };
  sessionCookie: string;
}

/** Opens the ways in and out of the account that this desktop runs for. */
export function registerSignIn(shell: SignInShell): void {
  const fromSignInPage = <Channel extends keyof DesktopRequests>(channel: Channel, answer: Answer<Channel>) =>
    shell.platform.handle(channel, (from, ...values) => {
      // The whole address is compared, so even an added query or hash is refused.
      if (from.url !== SIGN_IN_PAGE) throw new Error('Only the sign-in page can sign in.');
      return answer(...values);
    });
  fromSignInPage('desktop:sign-in', async (credentials) => {
    const { email, password } = recordOf(credentials);
    console.log(`[Desktop Session] Signing in ${asText(email)}`);
    try {
      // The account is stored before the controller is entered. If only entering fails, the page
      // gets `success: false`, yet `desktop:get-failed-start` then finds the session and tells the
      // reason.
      await signIn(shell, await requestRemoteAuth(shell.hosted.request, email, password));
      return { success: true };
    } catch (error) {
      console.error('[Desktop Session] Sign-in failed:', messageOf(error));
      return { success: false, error: messageOf(error) };
    }
  });
  fromSignInPage('desktop:get-failed-start', () => {
    const session = signedInSession();
    return session && { email: session.email, reason: shell.failure() };
  });
  // A failure isn't turned into an answer here as it is for signing in: the rejection goes on to
  // the caller.
  fromSignInPage('desktop:try-again', () => signedInSession() && shell.enter());
  shell.platform.handle('desktop:get-website', async () => {
    const { website } = await shell.hosted.address();
    return { address: website, isOwn: shell.hosted.own !== null };
  });
  shell.platform.handle('desktop:set-password', async (from, password) => {
    shell.assertTrustedLocalControllerIpc(from);
    const { keyStore } = shell.platform;
    const session = readDesktopSession(keyStore);
    if (!session) throw new Error('Nobody is signed in.');
    const remote_cookie = await setNewPassword(shell.hosted, session, asText(password));
    // Somebody may have signed out or in again while the service answered. `signed_in_at` then
    // differs or is gone, and writing the old session would bring back the account that was left.
    const isStillSignedIn = readDesktopSession()?.signed_in_at === session.signed_in_at;
    if (isStillSignedIn) writeDesktopSession({ ...session, remote_cookie }, keyStore);
    return { success: true };
  });
  shell.platform.handle('desktop:sign-out', async (from) => {
    shell.assertTrustedLocalControllerIpc(from);
    await signOut(shell);
    return { success: true };
  });
}

async function requestRemoteAuth(hosted: Requester, email: unknown, password: unknown): Promise<HostedAccount> {
  const { statusCode, headers, data } = await hosted('/api/auth/login', { method: 'POST', body: { email, password } });
  const answer = recordOf(data);
  // The service's own words come first; a 401 without any gives "Sign in failed (401)".
  if (statusCode !== 200) throw new Error(asText(answer.error) || `Sign in failed (${statusCode})`);
  if (!isRecord(answer.user)) throw new Error('No user was returned from the Torva server.');
  const sessionCookie = extractSessionCookie(headers['set-cookie']);
  // Fields from `currentUser` win over those of the login's answer. When it returns an empty
  // object, the login's answer stands as it is.
  return { user: { ...answer.user, ...(await currentUser(hosted, sessionCookie)) }, sessionCookie };
}

/** The account as the hosted service has it now; nothing when it doesn't tell. */
async function currentUser(hosted: Requester, sessionCookie: string): Promise<object> {
  // Without a cookie the service couldn't tell whose account is meant, so the request is saved.
  if (!sessionCookie) return {};
  try {
    const { statusCode, data } = await hosted('/api/auth/me', { headers: { Cookie: sessionCookie } });
    return statusCode === 200 ? recordOf(recordOf(data).user) : {};
  } catch (error) {
    console.warn('[Desktop Session] Could not refresh the account:', messageOf(error));
    return {};
  }
}

async function signIn(shell: SignInShell, account: HostedAccount): Promise<void> {
  const before = readDesktopSession();
  // The same token means the same account signing in again, and what runs for it goes on. For
  // another one this comes before `keepAccount`, because `endAccount` clears the stored session
  // and would delete the new one.
  if (before && before.render_token !== account.user.render_token) await endAccount(shell);
  keepAccount(account, shell.platform.keyStore);
  console.log('[Desktop Session] Session saved');
  await shell.enter();
}

/** From now on this desktop runs for the account, at its next starts too. */
export function keepAccount({ user, sessionCookie }: HostedAccount, keyStore: KeyStore): void {
  writeDesktopSession(
    {
      user_id: Number(user.id),
      email: asText(user.email),
      name: asText(user.name),
      render_token: asText(user.render_token),
      remote_cookie: sessionCookie,
      signed_in_at: new Date().toISOString(),
    },
    keyStore,
  );
  // Takes back the mark that `signOut` sets.
  setDesktopSignedOut(false);
}

async function signOut(shell: SignInShell): Promise<void> {
  setDesktopSignedOut(true);
  await endAccount(shell);
  await shell.showSignInWindow();
}

/** Ends all that this desktop does for the account, the stream first: nobody else's pictures go out under its key. */
async function endAccount(shell: SignInShell): Promise<void> {
  // Not awaited yet: the stream begins to stop, and the show and the session end in the same turn
  // instead of waiting for it.
  const streamEnded = shell.stopRtmpBroadcastService();
  shell.endShow();
  clearDesktopSession();
  await streamEnded;
  await shell.stopNdiService();
  // They would still show what the account had on the outputs.
  for (const window of shell.platform.windows()) if (isSoundPage(window.url)) window.destroy();
  // Without a window the whole chain gives undefined. A failure to clear is just logged, so that
  // signing out or changing accounts goes on.
  await shell
    .controllerWindow()
    ?.clearStorage()
    .catch((error) => console.warn('[Desktop Session] Could not clear renderer storage:', messageOf(error)));
}
