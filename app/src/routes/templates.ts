/*
 * Lists templates, reloads them, keeps an account's order and hands out the sample package. The
 * list and the reload work out the scope from the sender, while an order is saved under the
 * signed-in account. Lists go out through answerList, which sends them one after another.
 */
import { join } from 'node:path';
import { config } from '../config/index.ts';
import { answerError, answering } from '../controllers/answers.ts';
import { refusal } from '../utils/errors.ts';
import { entriesOf } from '../utils/files/filesBelow.ts';
import { zipFiles } from '../utils/files/zip.ts';
import type { ServerContext } from './context.ts';
import { answerList, scopeOfRequest } from './templateCallers.ts';

const SAMPLE = 'RU3';

export function registerTemplateList(server: ServerContext): void {
  const { app, auth, container } = server;
  const templates = container.resolve('templateService');

  app.get('/api/templates', async (request, response) => {
    const { userId, teamId, scopeId } = await scopeOfRequest(server, request);
    // Names the team whose templates these are; a list without a team leaves the header out.
    if (teamId !== null) response.set('X-Torva-Template-Team', String(teamId));
    await answerList(response, await templates.getTemplates(userId, scopeId));
  });

  app.post('/api/templates/reload', async (request, response) => {
    const { userId, scopeId } = await scopeOfRequest(server, request);
    await templates.reloadCache();
    // Counted after the reload, and for the caller's own scope rather than the whole cache.
    const { length: count } = await templates.getTemplates(userId, scopeId);
    response.json({ status: 'ok', message: 'Templates reloaded', count });
  });

  const sendSample = answering(
    'error',
    async (_request, response) => {
      const zip = await sampleZip();
      if (!zip) throw refusal('Sample template not found', 404);
      response.set('Content-Disposition', `attachment; filename="${SAMPLE}-sample-template.zip"`);
      response.type('application/zip').send(zip);
    },
    { logged: '[Server] Error creating sample template ZIP:' },
  );
  app.get('/api/templates/download-sample', sendSample);

  app.post('/api/templates/order', auth.requireAuth(), (request, response) => {
    const { order } = request.body ?? {};
    // An empty array passes; a missing or single value gets 400, and the saved order stays.
    if (!Array.isArray(order)) {
      answerError(response, 400, 'Order array is required');
      return;
    }
    templates.saveTemplateOrder(order, auth.getUserId(request));
    response.json({ status: 'ok', message: 'Template order saved' });
  });
}

/** The program's own template as a package to start from; nothing when this installation has none. */
async function sampleZip(): Promise<Buffer | null> {
  const folder = join(config.paths.appSourceTemplates, SAMPLE);
  const files = entriesOf(folder).filter((entry) => entry.isFile());
  // Folders were filtered out above, so a folder holding nothing but folders also counts as no
  // sample, and the route answers 404.
  if (files.length === 0) return null;
  const paths = files.map(({ name }) => join(folder, name));
  // zipFiles hands back pieces, while send() takes the archive as one buffer.
  return Buffer.concat(await zipFiles(folder, paths, { under: `${SAMPLE}/` }));
}
