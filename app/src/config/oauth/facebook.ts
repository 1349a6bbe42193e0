/*
 * Signs people in through Facebook in two steps: the browser is sent to the consent address, then
 * the code it brings back is traded for an access token, which fetches the person's profile.
 */
import type { Config } from '../index.ts';
import { consentUrl, exchangeCode, fetchRecord, type OAuthProvider, requireId, textOf } from './provider.ts';

export interface FacebookAddresses {
  consent: string;
  token: string;
  profile: string;
}

export function facebookProvider(settings: Config['oauth']['facebook'], addresses: FacebookAddresses): OAuthProvider {
  // Both steps share these values, as OAuth wants the same redirect address in each; the secret
  // joins only the server's own exchange.
  const client = { client_id: settings.clientID, redirect_uri: settings.callbackURL };
  return {
    consentUrl: (state) => consentUrl(addresses.consent, { ...client, state, scope: 'email' }),
    async profileOf(answer) {
      const secret = { client_secret: settings.clientSecret };
      const { access_token } = await exchangeCode(addresses.token, answer, { ...client, ...secret });
      const headers = { Authorization: `Bearer ${requireId(access_token)}` };
      // A person without an address comes back with email undefined, but a missing id throws.
      const person = await fetchRecord(`${addresses.profile}?fields=id,name,email`, { headers });
      // Facebook hands out confirmed addresses only.
      return {
        id: requireId(person.id),
        email: textOf(person.email),
        emailVerified: true,
        displayName: textOf(person.name),
      };
    },
  };
}
