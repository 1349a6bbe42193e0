import { readFile } from 'node:fs/promises';
import jwt from 'jsonwebtoken';
import { isRecord } from '../../utils/looseValues.ts';
import type { Config } from '../index.ts';
import { consentUrl, exchangeCode, type OAuthProfile, type OAuthProvider, requireId, textOf } from './provider.ts';

export interface OpenIdAddresses {
  consent: string;
  token: string;
  issuer: string;
}

export function googleProvider(settings: Config['oauth']['google'], addresses: OpenIdAddresses): OAuthProvider {
  const { clientID, clientSecret, callbackURL } = settings;
  const client = { client_id: clientID, redirect_uri: callbackURL };
  return {
    consentUrl: (state) => consentUrl(addresses.consent, { ...client, state, scope: 'openid profile email' }),
    async profileOf(answer) {
      const tokens = await exchangeCode(addresses.token, answer, { ...client, client_secret: clientSecret });
      const claims = claimsOf(tokens.id_token, addresses.issuer, clientID);
      return {
        ...personOf(claims),
        displayName: textOf(claims.name),
        name: { givenName: textOf(claims.given_name), familyName: textOf(claims.family_name) },
      };
    },
  };
}

export function appleProvider(settings: Config['oauth']['apple'], addresses: OpenIdAddresses): OAuthProvider {
  const client = { client_id: settings.clientID, redirect_uri: settings.callbackURL };
  return {
    // Apple gives name and address only to callbacks that it can post to.
    consentUrl: (state) =>
      consentUrl(addresses.consent, { ...client, state, scope: 'name email', response_mode: 'form_post' }),
    async profileOf(answer) {
      const client_secret = await appleClientSecret(settings, addresses.issuer);
      const tokens = await exchangeCode(addresses.token, answer, { ...client, client_secret });
      const claims = claimsOf(tokens.id_token, addresses.issuer, settings.clientID);
      return { ...personOf(claims), name: appleNameOf(answer.user) };
    },
  };
}

/** Apple takes a token signed with the developer's key in place of a fixed secret. */
async function appleClientSecret(settings: Config['oauth']['apple'], audience: string): Promise<string> {
  const key = await readFile(settings.privateKeyLocation, 'utf8');
  return jwt.sign({}, key, {
    algorithm: 'ES256',
    keyid: settings.keyID,
    issuer: settings.teamID,
    subject: settings.clientID,
    audience,
    expiresIn: '5m',
  });
}

/** Apple tells the name only at the first sign-in, beside the code. */
function appleNameOf(user: unknown): OAuthProfile['name'] {
  const { name }: { name?: unknown } = typeof user === 'string' ? JSON.parse(user) : {};
  return isRecord(name) ? { givenName: textOf(name.firstName), familyName: textOf(name.lastName) } : undefined;
}

/** The identity token came from the issuer itself over TLS, which stands in for a check of its signature. */
function claimsOf(idToken: unknown, issuer: string, clientID: string): jwt.JwtPayload {
  const claims = jwt.decode(textOf(idToken) ?? '', { json: true });
  // Google leaves out the scheme at times.
  const issuers = [issuer, new URL(issuer).host];
  const isValid =
    claims?.aud === clientID && issuers.includes(claims.iss ?? '') && (claims.exp ?? 0) * 1000 > Date.now();
  if (!isValid) throw new Error(`${issuer} sent no valid identity token`);
  return claims;
}

function personOf(claims: jwt.JwtPayload): Pick<OAuthProfile, 'id' | 'email' | 'emailVerified'> {
  const emailVerified = String(claims.email_verified) === 'true';
  return { id: requireId(claims.sub), email: textOf(claims.email), emailVerified };
}
