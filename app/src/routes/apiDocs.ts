/*
 * Serves a documentation page for the HTTP API with the two things that page needs. The API
 * document is read once, while the routes are registered, and stays in memory, so a changed
 * swagger.yaml shows only after a restart. The page loads the viewer script from this server, and
 * the viewer then fetches the document as JSON.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Express } from 'express';
import { load } from 'js-yaml';
import { config } from '../config/index.ts';
import { neverFramedElsewhere } from './operatorPages.ts';

const PAGE = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8"><title>Torva Graphics API Documentation</title>
<link rel="stylesheet" href="/controller-design.css">
<style>
rapi-doc {
  --background: var(--ground); --foreground: var(--text); --card: var(--well); --border: var(--line);
  --font-sans: var(--type);
}
rapi-doc::part(btn-fill) { color: var(--ground); }
</style>
<script type="module" src="/api-docs/viewer.js"></script>
</head>
<body>
<rapi-doc spec-url="/api-docs/openapi.json" theme="#b3b6ff" show-header="false" persist-auth="true"
  render-style="focused" default-schema-tab="schema" nav-item-overflow="wrap" allow-server-selection="false"></rapi-doc>
</body>
</html>
`;

/** The interactive documentation of the HTTP API, when its document can be read. */
export function registerApiDocs(app: Express): void {
  let document: unknown;
  try {
    document = load(readFileSync(join(config.paths.base, 'swagger.yaml'), 'utf8'));
  } catch (error) {
    console.error('[Server] Failed to load Swagger documentation:', error);
    console.warn('[Server] API documentation will not be available at /api-docs');
    // Without a readable document none of the three routes is added, and the caller goes on as
    // usual.
    return;
  }
  // Looked up among the installed packages, outside the try: if rapidoc is missing, this throws to
  // the caller.
  const viewer = createRequire(import.meta.url).resolve('rapidoc');
  app.get('/api-docs', neverFramedElsewhere, (_request, response) => {
    response.type('html').send(PAGE);
  });
  app.get('/api-docs/openapi.json', (_request, response) => {
    response.json(document);
  });
  app.get('/api-docs/viewer.js', (_request, response) => response.sendFile(viewer));
  console.log('[Server] Swagger API documentation loaded successfully');
}
