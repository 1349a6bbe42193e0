/*
 * Serves graphics and their manifests in four groups of routes. The catalogue and discovery groups
 * share one path: the request is turned into a scope, the catalogue service lists that scope's
 * graphics, and the route trims them for its reader. Authoring finds the scope too, then writes,
 * reloads the template cache and announces the change, in that order. The manifest routes use no
 * scope and read the template folder from disk with each request.
 */
import { readFile, stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import type { Request, RequestHandler } from 'express';
import { config } from '../config/index.ts';
import { refusing, type Told, telling } from '../controllers/answers.ts';
import { withHeaders } from '../middleware/withHeaders.ts';
import { withoutPaths } from '../ograf/TemplateDescriptor.ts';
import type { OgrafCreateResult } from '../services/authoring/OgrafCreateService.ts';
import { OGRAF_V1_SCHEMA_URL } from '../services/templates/OgrafValidationService.ts';
import { codeOf, messageOf, toldOf } from '../utils/errors.ts';
import { entriesOf } from '../utils/files/filesBelow.ts';
import { inside } from '../utils/files/paths.ts';
import { parseForeignJson } from '../utils/looseValues.ts';
import type { ServerContext } from './context.ts';
import { answerList, emitTemplateCatalogUpdated, scopeOfRequest } from './templateCallers.ts';

const RENDERERS = [
  { id: 'torva-render-1', name: 'Torva Render 1', description: 'Primary Torva realtime renderer' },
  { id: 'torva-render-2', name: 'Torva Render 2', description: 'Secondary Torva realtime renderer' },
];

export function registerOgraf(server: ServerContext): void {
  registerCatalog(server);
  registerAuthoring(server);
  registerDiscovery(server);
  registerManifests(server);
}

function registerCatalog(server: ServerContext): void {
  const { app } = server;

  app.get('/api/v1/ograf', (_request, response) => {
    response.json({
      apiVersion: 1,
      descriptorVersion: 1,
      specification: 'https://ograf.ebu.io/v1/specification/docs/Specification.html',
      schema: OGRAF_V1_SCHEMA_URL,
      capabilities: {
        catalog: true,
        importZip: true,
        create: true,
        designer: true,
        designerLayerTypes: ['rect', 'ellipse', 'text', 'image', 'template', 'video'],
        realTime: true,
        nonRealTime: false,
        legacyFallback: true,
      },
    });
  });

  // Entries hold file locations such as `manifestPath`, so they go through `withoutPaths` before
  // they are sent.
  app.get(['/api/v1/ograf/graphics', '/api/ograf/catalog'], async (request, response) => {
    const graphics = await catalogOf(server, request);
    await answerList(response, { descriptorVersion: 1, graphics: graphics.map(withoutPaths) });
  });
}

/**
 * The scope is worked out anew for each request, so two callers with different scopes ask for
 * different catalogues.
 */
async function catalogOf(server: ServerContext, request: Request) {
  const { scopeId } = await scopeOfRequest(server, request);
  return server.container.resolve('ografCatalogService').getCatalog(scopeId);
}

function registerAuthoring(server: ServerContext): void {
  const { app, auth, container } = server;
  const forms = ['/api/v1/ograf/graphics', '/api/ograf/create'];
  const designs = ['/api/v1/ograf/designer', '/api/ograf/designer'];
  // Comes before the handlers for the same four paths; registered after them, the check would not
  // run before a write.
  app.post([...forms, ...designs], auth.requireAuth());
  // Resolved during registration, so the service must exist by then. The arrow functions below
  // keep its methods bound to it.
  const authoring = container.resolve('ografCreateService');
  app.post(
    forms,
    authored(server, (scopeId, body) => authoring.create(scopeId, body)),
  );
  app.post(
    designs,
    authored(server, (scopeId, body) => authoring.createDesigner(scopeId, body)),
  );
}

/**
 * Surrounds a write with the steps that both kinds of authoring share. When `write` throws,
 * nothing is reloaded or announced, and `refusing` turns the error into the answer, such as 400
 * for a missing name or 409 for a slug that is taken.
 */
function authored(
  server: ServerContext,
  write: (scopeId: string, body: unknown) => Promise<OgrafCreateResult>,
): RequestHandler {
  return refusing('error', async (request, response) => {
    const { userId, teamId, scopeId } = await scopeOfRequest(server, request, request.get('X-Template-Scope'));
    // The `!` marks check nothing at run time; they count on the sign-in check that ran before. A
    // request without a body is passed on as an empty object, which leaves the refusal to the
    // service.
    const graphic = await write(scopeId!, request.body ?? {});
    // Awaited before the announcement, because a page may fetch the list as soon as it hears of
    // the change.
    await server.container.resolve('templateService').reloadCache();
    emitTemplateCatalogUpdated(server, userId!, graphic.updated ? 'update' : 'create', graphic.slug, teamId);
    // The spread comes last, so a `status` field in the result would replace `ok`.
    response.status(201).json({ status: 'ok', ...graphic });
  });
}

/** What an OGraf client reads of a server: its graphics and its renderers. */
function registerDiscovery(server: ServerContext): void {
  const { app } = server;
  // Mounted ahead of the routes below, so their 404 answers carry the header too.
  app.use('/ograf/v1', withHeaders({ 'X-Torva-OGraph-API-Status': 'draft-read-adapter' }));

  app.get('/ograf/v1', (_request, response) => {
    response.json({
      name: 'Torva OGRAPH Server Adapter',
      description: 'OGRAPH v1 discovery backed by the Torva graphics catalog.',
      author: { name: 'Torva Graphics', url: config.publicAddress },
      version: '1.0',
    });
  });

  app.get('/ograf/v1/graphics', async (request, response) => {
    // Filters and trims in one pass: an entry in another format becomes an empty list and
    // vanishes, while an object is kept as one element.
    const graphics = (await catalogOf(server, request)).flatMap((one) =>
      one.format === 'ograf-v1' ? { id: one.id, name: one.name, description: one.description } : [],
    );
    response.json({ graphics });
  });

  app.get('/ograf/v1/graphics/:graphicId', async (request, response) => {
    const catalog = await catalogOf(server, request);
    // The format is compared here too, so a graphic that the list leaves out cannot be opened by
    // its id either.
    const found = catalog.find((one) => one.format === 'ograf-v1' && one.id === request.params.graphicId);
    if (!found) {
      response.status(404).json({ title: 'Graphic not found', status: 404 });
      return;
    }
    // The catalogue entry supplies only the location; the content and both dates come from the
    // file as it is now.
    const [text, file] = await Promise.all([readFile(found.manifestPath, 'utf8'), stat(found.manifestPath)]);
    response.json({
      graphic: parseForeignJson(text),
      metadata: { createdAt: file.birthtime, createdBy: { name: 'Torva Graphics' }, updatedAt: file.mtime },
    });
  });

  app.get('/ograf/v1/renderers', (_request, response) => {
    response.json({ renderers: RENDERERS });
  });

  // The status is a constant: it tells that this address answers, and no renderer is asked.
  app.get('/ograf/v1/renderers/:rendererId', (request, response) => {
    const found = RENDERERS.find(({ id }) => id === request.params.rendererId);
    if (!found) {
      response.status(404).json({ title: 'Renderer not found', status: 404 });
      return;
    }
    response.json({
      renderer: {
        id: found.id,
        name: found.name,
        description: 'Torva 1920×1080 realtime HTML renderer',
        customActions: [],
        renderCharacteristics: { resolution: { width: 1920, height: 1080 } },
        status: { status: 'OK', message: 'Renderer endpoint available' },
        renderTargets: [],
      },
    });
  });
}

/** The system's manifests as older clients read them. */
function registerManifests({ app }: ServerContext): void {
  app.get('/api/ograf/manifests', async (_request, response) => {
    const folders = entriesOf(config.paths.templates).filter((entry) => entry.isDirectory());
    // Leaves out names that begin with a dot or an underscore: `_shared` is skipped, `news` is
    // read.
    const listed = folders.filter(({ name }) => !/^[._]/.test(name)).map(({ name }) => manifestsIn(name));
    response.json((await Promise.all(listed)).flat());
  });

  const sendManifest = telling({ tell: whyUnreadable }, async (request, response) => {
    // The wildcard arrives as segments, so ['news', 'lower.ograf.json'] becomes
    // news/lower.ograf.json. Backslashes are turned first, so that `a\..\b` collapses to `b` just
    // as `a/../b` does.
    const path = posix.normalize([request.params.path ?? []].flat().join('/').replaceAll('\\', '/'));
    // After normalising, a `..` segment remains only where the path climbs above its start. The
    // plain text test also turns down a name such as `a..b.ograf.json`.
    const file = path.includes('..') || !path.endsWith('.ograf.json') ? null : manifestFile(path);
    if (!file) {
      response.status(400).json({ status: 'error', message: 'Invalid manifest filename' });
      return;
    }
    response.json(parseForeignJson(await readFile(file, 'utf8')));
  });
  app.get('/api/ograf/manifest/*path', sendManifest);
}

/**
 * An absolute path gives null, as a wrong suffix does in the caller, so one test there answers
 * both with 400.
 */
const manifestFile = (path: string) => (path.startsWith('/') ? null : inside(config.paths.templates, path));

/**
 * Looks at the folder's own entries and no deeper. Files that could not be read come back as null
 * and are dropped, so one broken manifest does not cost the others their place.
 */
async function manifestsIn(folder: string) {
  const files = entriesOf(join(config.paths.templates, folder)).filter(({ name }) => name.endsWith('.ograf.json'));
  const manifests = await Promise.all(files.map(({ name }) => summaryOf(folder, name)));
  return manifests.filter((manifest) => manifest !== null);
}

/**
 * Catches its own errors, because a single rejection would fail the whole `Promise.all` of its
 * caller.
 */
async function summaryOf(folder: string, file: string) {
  try {
    const text = await readFile(join(config.paths.templates, folder, file), 'utf8');
    const manifest = parseForeignJson(text) as Record<string, unknown>;
    // `||` replaces empty values as well as missing ones, so a manifest with an empty name is
    // listed under its file name.
    return {
      filename: `${folder}/${file}`,
      name: manifest.name || file,
      version: manifest.version || '1.0.0',
      description: manifest.description || '',
      main: manifest.main || '',
    };
  } catch (error) {
    console.warn(`Error loading manifest ${file}: ${messageOf(error)}`);
    return null;
  }
}

/**
 * Besides a missing file, these cover a path that runs through a file, one that names a folder,
 * and a name too long for the file system.
 */
const UNKNOWN_FILE = ['ENOENT', 'ENOTDIR', 'EISDIR', 'ENAMETOOLONG'];

/**
 * Chooses the answer when sending one manifest fails: 404 for the codes above, 500 for everything
 * else, including errors that carry no code.
 */
function whyUnreadable(error: unknown): Told {
  const isUnknown = UNKNOWN_FILE.includes(codeOf(error) ?? '');
  if (isUnknown) return { status: 404, body: { status: 'error', message: 'Manifest not found' } };
  return { status: 500, body: { status: 'error', message: toldOf(error) } };
}
