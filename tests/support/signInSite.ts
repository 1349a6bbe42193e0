import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import cookieParser from 'cookie-parser';
import express, { type Express } from 'express';
import jwt from 'jsonwebtoken';
import type { Services } from '../../app/src/appContainer.ts';
import type { ProviderName } from '../../app/src/config/oauth/provider.ts';
import { PassportConfig } from '../../app/src/config/PassportConfig.ts';
import { Container } from '../../app/src/container.ts';
import { ErrorHandler } from '../../app/src/middleware/ErrorHandler.ts';
import { registerServices } from '../../app/src/register.ts';
import type { ServerContext } from '../../app/src/routes/context.ts';
import { preparePages } from '../../app/src/website/preparePages.ts';
import { openTestDatabase } from './testDatabase.ts';

// Set ahead of the two imports below, which are dynamic for that reason: static ones would be
// evaluated before this assignment.
process.env.TORVA_KALVO_ORIGIN = 'http://kalvo.localhost/';
const { registerAccountRoutes } = await import('../../app/src/routes/account.ts');
const { registerOAuthRoutes } = await import('../../app/src/routes/oauth.ts');

export interface Person {
  id: string;
  email?: string;
  verified?: boolean;
  /** What goes wrong when the code is exchanged. */
  fault?: 'silence' | 'nonsense' | 'refusal' | 'hang up' | 'other client' | 'expired';
}

/**
 * Base64url has no characters that need escaping in a query, so the code survives redirects and
 * form posts unchanged.
 */
export const encoded = (person: Person) => Buffer.from(JSON.stringify(person)).toString('base64url');
const decoded = (code: string): Person => JSON.parse(Buffer.from(code, 'base64url').toString());

/** The hosted service as far as people sign in there, and the providers that know them. */
export async function startSignInSite(pageValues: object = {}, files?: string) {
  const folder = mkdtempSync(join(tmpdir(), 'torva-oauth-'));
  // The site is configured with the private half by way of the file; the public half stays here,
  // for isApplesClient to check what the site signs.
  const appleKey = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const privateKeyLocation = join(folder, 'apple.p8');
  writeFileSync(privateKeyLocation, appleKey.privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const { database, cleanUp } = openTestDatabase();
  const [provider, site] = [await listen(), await listen()];
  // For browsers another site than the one that people sign in to.
  const consentUrl = provider.url.replace('127.0.0.1', 'localhost');
  // A test sets asked before a browser reaches the consent page; with nobody there, no code can be
  // made and the request fails.
  const people: { asked?: Person } = {};
  provider.server.on('request', standInProvider());
  site.server.on('request', signInSite());

  /** Google, Apple and Facebook in one small server. A code carries the person who gave consent. */
  function standInProvider() {
    const app = express();
    app.use(express.urlencoded());
    app.get('/:name/consent', ({ params, query }, response) => {
      const answer = { state: String(query.state), code: encoded(people.asked!) };
      const address = String(query.redirect_uri);
      // Google and Facebook answer by a redirect with the state and code in the query. Apple's
      // answer is a form that the browser posts to the callback by itself, from another site.
      if (params.name !== 'apple') return response.redirect(`${address}?${new URLSearchParams(answer)}`);
      const fields = Object.entries(answer).map(([name, value]) => `<input name="${name}" value="${value}">`);
      response.send(
        `<form method="post" action="${address}">${fields}</form><script>document.forms[0].submit()</script>`,
      );
    });
    app.post('/:name/token', (request, response) => {
      const { code, client_id, client_secret, redirect_uri, grant_type } = request.body;
      const { name } = request.params;
      const person = decoded(code);
      // Leaves the request open without an answer, until the caller gives up or close cuts the
      // connection.
      if (person.fault === 'silence') return;
      if (person.fault === 'hang up') return response.destroy();
      if (person.fault === 'nonsense') return response.send('<h1>Down for maintenance</h1>');
      const isClient = name === 'apple' ? isApplesClient(client_secret) : client_secret === `${name} secret`;
      // The redirect address has to be the very one that the site was configured with, so a site
      // that sends another provider's callback is refused.
      const isAsked = client_id === `${name} client` && redirect_uri === `${site.url}/api/auth/${name}/callback`;
      if (person.fault === 'refusal' || !isClient || !isAsked || grant_type !== 'authorization_code') {
        return response.status(400).json({ error: 'invalid_grant' });
      }
      const audience = person.fault === 'other client' ? 'somebody else' : client_id;
      const claims = { sub: person.id, email: person.email, email_verified: person.verified ?? true, name: 'Ann Lee' };
      // A negative time puts the expiry a minute into the past, so the token has already run out
      // when it arrives.
      const expiresIn = person.fault === 'expired' ? -60 : 60;
      const id_token = jwt.sign(claims, 'any', { issuer: `${provider.url}/${name}`, audience, expiresIn });
      // The code serves as access token as well: /facebook/me decodes the person from it when the
      // site asks for the profile.
      response.json({ access_token: code, id_token });
    });
    app.get('/facebook/me', (request, response) => {
      const { id, email } = decoded(request.get('Authorization')!.replace('Bearer ', ''));
      response.json({ id, email, name: 'Ann Lee' });
    });
    return app;
  }

  // Apple's client secret is a token that the site signs itself. A wrong signature, audience or
  // issuer makes verify throw, which Express answers as an error; only a wrong subject returns
  // false and leads to invalid_grant.
  function isApplesClient(secret: string): boolean {
    const claims = jwt.verify(secret, appleKey.publicKey, { audience: `${provider.url}/apple`, issuer: 'team' });
    return claims.sub === 'apple client';
  }

  function signInSite(): Express {
    const container = new Container<Services>();
    registerServices(container);
    container.register('database', () => database);
    const callbackURL = (name: ProviderName) => `${site.url}/api/auth/${name}/callback`;
    // The browser visits the consent address, under localhost, while the site's server calls the
    // token address, under 127.0.0.1. The issuer has to match what the token route writes into
    // id_token, for Google the provider's address followed by /google.
    const openId = (name: ProviderName) => ({
      consent: `${consentUrl}/${name}/consent`,
      token: `${provider.url}/${name}/token`,
      issuer: `${provider.url}/${name}`,
    });
    const passport = new PassportConfig(
      {
        google: { clientID: 'google client', clientSecret: 'google secret', callbackURL: callbackURL('google') },
        apple: {
          clientID: 'apple client',
          teamID: 'team',
          keyID: 'key',
          privateKeyLocation,
          callbackURL: callbackURL('apple'),
        },
        facebook: {
          clientID: 'facebook client',
          clientSecret: 'facebook secret',
          callbackURL: callbackURL('facebook'),
        },
      },
      {
        google: openId('google'),
        apple: openId('apple'),
        facebook: { ...openId('facebook'), profile: `${provider.url}/facebook/me` },
      },
    );
    passport.initialize();
    container.register('passportConfig', () => passport);
    const auth = container.resolve('authMiddleware');
    const app = express().set('trust proxy', 'loopback');
    // The order matters: bodies and cookies are parsed before authentication and the routes see
    // the request. The urlencoded parser is what reads Apple's posted form.
    app.use(express.json(), express.urlencoded({ extended: true }), cookieParser(), auth.authenticate());
    preparePages(app, pageValues);
    if (files) app.use(express.static(files));
    registerAccountRoutes({ app, auth, container } as ServerContext);
    registerOAuthRoutes({ app, auth, container } as ServerContext);
    // Stays last, since Express hands an error only to handlers added after the place where it
    // arose.
    app.use(ErrorHandler.handle());
    return app;
  }

  const close = () => {
    for (const { server } of [provider, site]) {
      // Requests left open, as by the fault "silence", would otherwise keep the server from
      // closing.
      server.closeAllConnections();
      server.close();
    }
    cleanUp();
    // Without force this throws if the folder has gone, so close is for a single call.
    rmSync(folder, { recursive: true });
  };
  return { url: site.url, consentUrl, people, db: database.getDb(), close };
}

async function listen() {
  // Port 0 lets the system choose a free one, which can be read only once the server is listening.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}
