/*
 * Fetches stylesheets, font files and models from outside services and passes them on under this
 * server's own address. A stylesheet comes back with its font addresses rewritten to the font file
 * route, so the browser's next requests land here as well. Font files are kept on disk under a
 * name made from their address and fetched only when the folder lacks them; stylesheets and models
 * are fetched for each request.
 */
import { createHash } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Request, Response } from 'express';
import { config } from '../config/index.ts';
import { type Handler, statusOf, telling } from '../controllers/answers.ts';
import { messageOf, refusal } from '../utils/errors.ts';
import { LimitedFolder } from '../utils/files/LimitedFolder.ts';
import { httpsGet, type OutsideAnswer, TooLargeError } from '../utils/web/httpsGet.ts';
import type { ServerContext } from './context.ts';

const { fontStyles, fontFiles, modelHost } = config.assetServices;
const FAMILY = /^[\w\s+,:-]{1,200}$/;
const FONT_FILE = /\.(woff2?|ttf|otf)$/;
const MODEL_PATH = /^\/dimma\/assets\/.*\.(glb|gltf)$/i;
const CACHE_FOLDER = join(config.paths.fonts, 'google-cache');
/** Some two thousand files: every font that a studio uses, and strangers can't fill the disk with others. */
const kept = new LimitedFolder(CACHE_FOLDER, 100 * 1024 * 1024);
// The services choose the format by the browser they see.
const FONT_BROWSER = browser('X11; Linux x86_64', '120');
const MODEL_BROWSER = browser('Macintosh; Intel Mac OS X 10_15_7', '126');

function browser(system: string, version: string): string {
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${version}.0.0.0 Safari/537.36`;
}

/** Brings fonts and models of outside services to pages that can't reach them. */
export function registerAssetProxies({ app }: ServerContext): void {
  // With recursive, missing parents are made too, and a folder that is already there is no error.
  mkdirSync(CACHE_FOLDER, { recursive: true });
  app.get('/api/fonts/google-proxy', relaying(sendStylesheet, '[GoogleFontsProxy] Error:', 'Font proxy error'));
  app.get(
    '/api/fonts/google-file',
    relaying(sendFontFile, '[GoogleFontsProxy] Font file error:', 'Font file proxy error'),
  );
  app.get('/api/studio/model-proxy', relaying(sendModel, '[StudioModelProxy] Error:', 'Model proxy error'));
}

/** Pages take what comes here for a file: a failure is plain text. */
const relaying = (send: Handler, logged: string, failure: string) =>
  telling(
    {
      // An error with a status is a refusal: its own words reach the page and nothing is logged.
      // Any other becomes 502 with the general text, and its message goes only to the log.
      tell: (error) => ({ status: statusOf(error) ?? 502, body: statusOf(error) ? messageOf(error) : failure }),
      log: (error) => statusOf(error) || console.error(logged, messageOf(error)),
    },
    (request, response, next) => send(request, response.type('text/plain'), next),
  );

async function sendStylesheet(request: Request, response: Response): Promise<void> {
  const { family, weights = '400;700;900' } = request.query;
  if (typeof family !== 'string' || !FAMILY.test(family)) throw refusal('Invalid family');
  const address = `${fontStyles}/css2?family=${encodeURIComponent(family)}:wght@${weights}&display=swap`;
  const answer = await httpsGet(address, { 'User-Agent': FONT_BROWSER });
  requireOk(answer, 'Google Fonts unavailable');
  const base = `${request.protocol}://${request.host}/api/fonts/google-file?url=`;
  // Addresses outside the font service stay as they are. The encoding keeps a query inside a
  // font's address from being read as part of this route's own.
  const stylesheet = answer.body
    .toString('utf8')
    .replace(/url\(([^)]*)\)/g, (whole, url: string) =>
      url.startsWith(fontFiles) ? `url(${base}${encodeURIComponent(url)})` : whole,
    );
  response.set('Cache-Control', 'public, max-age=86400').type('text/css').send(stylesheet);
}

async function sendFontFile(request: Request, response: Response): Promise<void> {
  const { url } = request.query;
  // The slash closes the host name: without it, a longer host that begins with the same letters
  // would pass.
  if (typeof url !== 'string' || !url.startsWith(`${fontFiles}/`)) throw refusal('Invalid font URL');
  const address = plainAddress(url);
  const extension = /\.(\w+)$/.exec(address)?.[1] ?? 'woff2';
  // The hash gives 64 hex digits for an address of any length, and the extension holds only word
  // characters, so the name has no slash.
  const name = `${createHash('sha256').update(address).digest('hex')}.${extension}`;
  const font = (await kept.read(name)) ?? (await fetchFont(address, name));
  // Seven days, against one day for the stylesheet that points here.
  response.set('Cache-Control', 'public, max-age=604800');
  response.type(extension === 'woff2' ? 'font/woff2' : 'font/woff').send(font);
}

/** One file has one address: the service answers any query behind it with the same bytes. */
function plainAddress(url: string): string {
  // With or without ?v=2, /s/a.woff2 gives one address and so one kept file. Where the path has no
  // font extension the query stays, since it may decide which font is meant.
  const { origin, pathname, search } = new URL(url);
  return FONT_FILE.test(pathname) ? origin + pathname : origin + pathname + search;
}

async function fetchFont(address: string, name: string): Promise<Buffer> {
  const answer = await httpsGet(address);
  requireOk(answer, 'Font file unavailable');
  // Only a 200 gets this far, so an error page is never kept as a font.
  await kept.write(name, answer.body);
  return answer.body;
}

async function sendModel(request: Request, response: Response): Promise<void> {
  const { url } = request.query;
  if (typeof url !== 'string' || !url) throw refusal('Missing model URL');
  const address = new URL(url);
  const { protocol, hostname, pathname } = address;
  // Checked on the parsed address: /dimma/assets/../x.glb has already become /dimma/x.glb and is
  // refused. The fetch below uses the same parsed form.
  if (protocol !== 'https:' || hostname !== modelHost || !MODEL_PATH.test(pathname)) {
    throw refusal('Model URL is not allowed');
  }
  const answer = await fetchModel(address.href);
  requireOk(answer, 'Model unavailable');
  const plainType = /\.gltf$/i.test(pathname) ? 'model/gltf+json' : 'model/gltf-binary';
  response.set({
    'Content-Type': String(answer.headers['content-type'] ?? plainType),
    'Cache-Control': 'public, max-age=3600',
    'X-Content-Type-Options': 'nosniff',
  });
  response.send(answer.body);
}

async function fetchModel(address: string): Promise<OutsideAnswer> {
  const accepted = 'model/gltf-binary,model/gltf+json,application/octet-stream,*/*';
  try {
    return await httpsGet(address, { 'User-Agent': MODEL_BROWSER, Accept: accepted });
  } catch (error) {
    // Given a status here, so that the page is told 413 instead of the general 502.
    if (error instanceof TooLargeError) throw refusal('Model is too large', 413);
    throw error;
  }
}

function requireOk({ statusCode }: OutsideAnswer, message: string): void {
  if (statusCode !== 200) throw refusal(message, 502);
}
