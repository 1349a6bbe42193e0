/*
 * Compares swagger.yaml with the running application in both directions. The first test matches
 * the list of routes, the second calls each described operation without signing in and compares
 * the answer with the security the document states.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { Validator } from '@seriousme/openapi-schema-validator';
import { load } from 'js-yaml';
import { ownHome } from '../../../tests/support/ownHome.ts';

// Has to run before the server is loaded. A static import of the server would be evaluated first,
// hence the await import below.
ownHome({ TORVA_KALVO_ORIGIN: 'http://localhost' });
const { app, server, closeServer } = await import('../../server.ts');
after(closeServer);

interface Operation {
  security?: object[];
}
interface Document {
  security: object[];
  paths: Record<string, Record<string, Operation>>;
}
interface Layer {
  route?: { path: string | string[]; methods: Record<string, boolean> };
}

const document = load(readFileSync(new URL('../../swagger.yaml', import.meta.url), 'utf8')) as Document;
/**
 * Parameters shared by a path are not an operation and are taken out. An operation without its own
 * security inherits the document's, while an empty list stays empty and means open to all.
 */
const described = Object.entries(document.paths).flatMap(([path, { parameters, ...operations }]) =>
  Object.entries(operations).map(([method, { security = document.security }]) => ({ method, path, security })),
);

/** Every route of the running application as the document writes it, files left aside. */
function registered(): string[] {
  const routes = (app.router.stack as Layer[]).flatMap(({ route }) => route ?? []);
  const operations = routes.flatMap(({ path, methods }) =>
    [path]
      .flat()
      .flatMap(withAndWithoutOptional)
      .flatMap((address) => Object.keys(methods).map((method) => `${method} ${address}`)),
  );
  const answered = operations.filter((operation) => !/\.\w+$/.test(operation));
  // a guard may stand before its route
  return [...new Set(answered.map((one) => one.replace(/[:*]\w+/g, '{}')))];
}

/**
 * Express writes an optional part in braces, so /a{/:b} gives /a and /a/:b. Handles one such part
 * in a path.
 */
function withAndWithoutOptional(path: string): string[] {
  const [optional, inner] = /\{(.+)\}/.exec(path) ?? [];
  return optional && inner ? [path.replace(optional, ''), path.replace(optional, inner)] : [path];
}

test('the document is valid, and has exactly the routes that there are', async () => {
  // The validator gets a copy, so the loaded document stays as it is for the other test.
  const { valid, errors } = await new Validator().validate(structuredClone({ ...document }));
  assert.ok(valid, JSON.stringify(errors, null, 2));
  const written = described.map(({ method, path }) => `${method} ${path.replace(/\{\w+\}/g, '{}')}`);
  assert.deepEqual(written.sort(), registered().sort());
});

test('a stranger is asked to sign in exactly where the document says so', async () => {
  // Port 0 lets the system pick a free one.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  for (const { method, path, security } of described) {
    const url = `http://127.0.0.1:${port}${path.replace(/\{\w+\}/g, '1')}`;
    // A redirect is not followed, because the status of its target would hide the route's own.
    const { status } = await fetch(url, { method: method.toUpperCase(), redirect: 'manual' });
    // The entries of security are alternatives, and an empty one allows access without signing in.
    // So [{}, {cookie: []}] does not count as guarded, nor does an empty list.
    const isGuarded = security.length > 0 && security.every((way) => Object.keys(way).length > 0);
    assert.equal(status === 401, isGuarded, `${method} ${path} answers ${status}`);
  }
});
