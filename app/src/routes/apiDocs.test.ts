import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { Validator } from '@seriousme/openapi-schema-validator';
import { parse } from 'yaml';

// The data folder is decided when the settings load: they come after this.
const home = mkdtempSync(join(tmpdir(), 'torva-home-'));
Object.assign(process.env, { TORVA_DESKTOP: 'true', HOME: home, APPDATA: home });
const { app, closeServer } = await import('../../server.ts');
after(async () => {
  await closeServer();
  rmSync(home, { recursive: true });
});

const document = parse(readFileSync(new URL('../../swagger.yaml', import.meta.url), 'utf8'));

interface Layer {
  route?: { path: string | string[]; methods: Record<string, boolean> };
}

/** "/prompter{/:token}" stands for "/prompter" and "/prompter/{token}". */
function writtenOut(path: string): string[] {
  const optional = /\{(.+)\}/.exec(path);
  const paths = optional ? [path.replace(optional[0], ''), path.replace(optional[0], optional[1]!)] : [path];
  return paths.map((one) => one.replace(/[:*](\w+)/g, '{}'));
}

function registeredOperations(): string[] {
  const layers = app.router.stack as Layer[];
  const routes = layers.flatMap(({ route }) => route ?? []);
  const operations = routes.flatMap(({ path, methods }) =>
    [path].flat().flatMap((one) => writtenOut(one).flatMap((address) => Object.keys(methods).map((method) => `${method} ${address}`))),
  );
  return operations.filter((operation) => !/\.\w+$/.test(operation));
}

test('the document is valid, and describes exactly the routes that there are', async () => {
  const { valid, errors } = await new Validator().validate(structuredClone(document));
  assert.ok(valid, JSON.stringify(errors, null, 2));
  const described = Object.entries<object>(document.paths).flatMap(([path, item]) =>
    Object.keys(item)
      .filter((key) => key !== 'parameters')
      .map((method) => `${method} ${path.replace(/\{\w+\}/g, '{}')}`),
  );
  assert.deepEqual(described.sort(), registeredOperations().sort());
});
