/*
 * Serves the routes that install, delete, describe, export and share custom templates. An upload
 * goes to the scope of its sender; the other work on an installed template finds the scope by the
 * template's name. Changes follow one order: alter the files, reload the template cache, then
 * announce the update, so that pages which ask again get the new state. Exports and fetched shares
 * leave by the same streamed JSON, with the package as base64 inside.
 */
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setImmediate } from 'node:timers/promises';
import type { Request, Response } from 'express';
import { scopeOf } from '../../shared/templateNames.ts';
import { config } from '../config/index.ts';
import { refusing } from '../controllers/answers.ts';
import { upload } from '../middleware/uploads.ts';
import { findCustomTemplate, templateNameOf } from '../services/templates/customTemplates.ts';
import {
  TEMPLATE_SHARE_MAX_BYTES,
  type TemplateShareMetadata,
  TemplateShares,
} from '../services/templates/TemplateShares.ts';
import { readMetadata, updateMetadata } from '../services/templates/templateMetadata.ts';
import { refusal } from '../utils/errors.ts';
import { filesBelow } from '../utils/files/filesBelow.ts';
import { zipFiles } from '../utils/files/zip.ts';
import { asText, numericReading } from '../utils/looseValues.ts';
import { FairQueue } from '../utils/turns/FairQueue.ts';
import type { ServerContext } from './context.ts';
import { emitTemplateCatalogUpdated, scopeOfRequest } from './templateCallers.ts';

const NO_PACKAGE = 'No file provided. Please upload a ZIP file containing your template.';
const NO_ZIP = 'Only ZIP files are allowed. Please upload your template as a .zip file (e.g., my-template.zip)';
const TOO_LARGE = `Template package is larger than ${TEMPLATE_SHARE_MAX_BYTES / 1024 ** 2} MB`;

/** The life of custom templates: they come as packages, are changed, shared and removed. */
export function registerTemplatePackages(server: ServerContext): void {
  registerInstallation(server);
  registerMetadata(server);
  registerSharing(server);
}

/** To unpack thousands of files keeps the loop busy. Accounts take turns. */
const packages = new FairQueue({ atOnce: 2, ofOne: Infinity, ofAll: Infinity });

function registerInstallation(server: ServerContext): void {
  const { app, auth, container } = server;
  const uploads = container.resolve('fileUploadService');

  const install = refusing('error', async (request, response) => {
    const { file } = request;
    if (!file) throw refusal(NO_PACKAGE);
    if (!/\.zip$/i.test(file.originalname)) throw refusal(NO_ZIP);
    const { userId, scopeId } = await scopeOfRequest(server, request);
    // Form fields arrive as text, so only the word "false" forbids replacing; a missing field or
    // anything else allows it.
    const mayReplace = request.body?.overwrite !== 'false';
    const take = () => uploads.uploadTemplate(scopeId!, file.originalname, file.buffer, mayReplace);
    // The user id is the queue's key, so unpacking waits for this account's turn, with at most two
    // running at once. The work starts only when the queue calls take.
    const result = await packages.run(String(userId), take);
    await container.resolve('templateService').reloadCache();
    emitTemplateCatalogUpdated(server, userId!, 'upload', result.template_name);
    response.json({ status: 'ok', ...result });
  });
  app.post('/api/templates/upload', auth.requireAuth(), upload('template'), install);

  const remove = refusing('error', async (request, response) => {
    const name = request.body?.name;
    if (!name) throw refusal('Template name required');
    // The name picks the scope, and teamId goes along to the announcement below, so deleting a
    // template of a team that is not active is still announced to that team.
    const { teamId, scopeId } = await scopeOfTemplate(server, request, name);
    const folder = await uploads.deleteTemplate(scopeId!, name);
    await container.resolve('templateService').reloadCache();
    emitTemplateCatalogUpdated(server, auth.getUserId(request), 'delete', folder, teamId);
    response.json({ status: 'ok', message: `Template "${name}" deleted successfully` });
  });
  app.post('/api/templates/delete', auth.requireAuth(), remove);
}

/** As long as a path can be. */
const LONGEST_NAME = 4096;

/** A page may still list the templates of a team that its operator has left for another one: their names say whose they are. */
function scopeOfTemplate(server: ServerContext, request: Request, name: unknown) {
  const named = asText(name);
  // Checked before the name is taken apart; an overlong one is answered like a template that does
  // not exist.
  if (named.length > LONGEST_NAME) throw refusal('Template not found', 404);
  return scopeOfRequest(server, request, scopeOf(named));
}

async function templateOf(server: ServerContext, request: Request, name: unknown) {
  const { teamId, scopeId } = await scopeOfTemplate(server, request, name);
  return { ...findCustomTemplate(join(config.paths.userTemplates, scopeId!), name), teamId };
}

function registerMetadata(server: ServerContext): void {
  const { app, auth, container } = server;

  const read = refusing('error', async (request, response) => {
    const { name } = request.query;
    if (!name) throw refusal('name query param required');
    const template = await templateOf(server, request, name);
    response.json({ status: 'ok', ...(await readMetadata(template)) });
  });
  app.get('/api/templates/user-meta', auth.requireAuth(), read);

  const update = refusing('error', async (request, response) => {
    // Everything beside templateName counts as a change and is handed to updateMetadata in one
    // object.
    const { templateName, ...changes } = request.body ?? {};
    if (!templateName) throw refusal('templateName required');
    const template = await templateOf(server, request, templateName);
    await updateMetadata(template, changes);
    await container.resolve('templateService').reloadCache();
    emitTemplateCatalogUpdated(server, auth.getUserId(request), 'metadata', template.name, template.teamId);
    response.json({ status: 'ok', message: 'Template metadata updated' });
  });
  app.post('/api/templates/update-meta', auth.requireAuth(), update);
}

function registerSharing(server: ServerContext): void {
  const { app, auth, container } = server;
  const shares = new TemplateShares();
  // Asks the repository anew each time, so leaving a team counts at once, also for packages shared
  // before.
  const isMember = (teamId: number, userId: number) =>
    container.resolve('teamRepository').findMember(teamId, userId) !== undefined;

  const exportPackage = refusing('error', async (request, response) => {
    const { name } = request.query;
    if (!templateNameOf(name)) throw refusal('Template name required');
    const template = await templateOf(server, request, name);
    const limit = { maxBytes: TEMPLATE_SHARE_MAX_BYTES, failure: refusal(TOO_LARGE, 413) };
    const files = await filesBelow(template.folder, () => false);
    const pieces = await zipFiles(template.folder, files, { limit });
    // The head of the answer states the size ahead of the package, so the pieces are complete and
    // counted before anything is sent. Up to here a refusal can still set the status.
    const bytes = pieces.reduce((total, { length }) => total + length, 0);
    await sendPackage(response, { name: template.name, bytes }, pieces);
  });
  app.get('/api/templates/export-package', auth.requireAuth(), exportPackage);

  const share = refusing('error', async (request, response) => {
    const { packageBase64, receiverId, teamId, name } = request.body ?? {};
    // Buffer.from skips characters that are not base64 instead of throwing, so nonsense may end as
    // zero bytes and is refused by its length. The limit applies to the decoded bytes, not to the
    // text, which is a third longer.
    const data = Buffer.from(asText(packageBase64), 'base64');
    if (data.length === 0 || data.length > TEMPLATE_SHARE_MAX_BYTES) {
      throw refusal('Template package is empty or too large');
    }
    // Zero and unreadable ids become null, which stands for no such recipient. One of the two is
    // enough, and both may be set.
    const recipients = { receiverId: numericReading(receiverId) || null, teamId: numericReading(teamId) || null };
    if (!recipients.receiverId && !recipients.teamId) throw refusal('A chat recipient is required');
    const ownerId = auth.getUserId(request);
    if (recipients.teamId && !isMember(recipients.teamId, ownerId)) {
      throw refusal('Access denied: You are not a member of this team', 403);
    }
    const { shareId, bytes } = await shares.add({ ownerId, ...recipients, name: asText(name) }, data);
    response.json({ status: 'ok', shareId, bytes });
  });
  app.post('/api/templates/share-package', auth.requireAuthOrRenderToken, share);

  const fetchShare = refusing('error', async (request, response) => {
    const found = await shares.readTemplateShare(String(request.params.shareId));
    if (!found) throw refusal('This shared template is unavailable or has expired', 404);
    if (!mayRead(found.metadata, auth.getUserId(request))) {
      throw refusal('This template was not shared with you', 403);
    }
    // The size of the file replaces the counting of pieces: this package is streamed from disk and
    // not held whole.
    const { size: bytes } = await stat(found.zipPath);
    await sendPackage(response, { name: found.metadata.name, bytes }, createReadStream(found.zipPath));
  });
  app.get('/api/templates/share-package/:shareId', auth.requireAuthOrRenderToken, fetchShare);

  // The owner, the single receiver and present members of the team may read. A teamId of null must
  // not reach isMember, and a receiverId of null equals no user id.
  function mayRead({ ownerId, receiverId, teamId }: TemplateShareMetadata, userId: number): boolean {
    return userId === ownerId || userId === receiverId || (teamId !== null && isMember(teamId, userId));
  }
}

/** Written piece by piece: the text of a whole package in one go would hold up everything else. */
async function sendPackage(
  response: Response,
  { name, bytes }: { name: string; bytes: number },
  pieces: Iterable<Buffer> | AsyncIterable<Buffer>,
): Promise<void> {
  response.type('json');
  // pipeline asks for pieces only as fast as the response takes them, and ends the response after
  // the last. Once the first bytes are out, a failure can no longer change the status.
  await pipeline(packageJson(JSON.stringify({ status: 'ok', name, bytes }), pieces), response);
}

/**
 * Base64 turns 3 bytes into 4 characters, and padding may stand only at the end. So each piece is
 * cut at a multiple of 3 and the remainder goes before the next: of 10 bytes, 9 are written as 12
 * characters and 1 is kept; with 5 more there are 6, and 8 characters follow.
 */
async function* packageJson(head: string, pieces: Iterable<Buffer> | AsyncIterable<Buffer>) {
  // Drops the closing brace and goes on inside the object: {"bytes":10} becomes
  // {"bytes":10,"packageBase64":" and stays open. Base64 needs no escaping in JSON.
  yield `${head.slice(0, -1)},"packageBase64":"`;
  let rest = Buffer.alloc(0);
  for await (const piece of pieces) {
    const data = Buffer.concat([rest, piece]);
    const whole = data.length - (data.length % 3);
    yield data.toString('base64', 0, whole);
    rest = data.subarray(whole);
    await setImmediate();
  }
  // Zero to two bytes are left. One byte gives two characters and "==", none gives an empty text;
  // then the string and the object are closed.
  yield `${rest.toString('base64')}"}`;
}
