/*
 * Registers the routes by which a browser uploads, reads and deletes fonts, logos and suggested
 * texts, along with the proxies for outside assets. Every handler here takes the account from
 * auth.getUserId and leaves the storing to the upload service or the suggestion repository.
 * Handlers that change something are wrapped in refusing, so that a refusal thrown inside them
 * becomes the answer.
 */
import { refusing, typedIn } from '../controllers/answers.ts';
import { upload } from '../middleware/uploads.ts';
import { FieldSuggestionRepository } from '../repositories/settings/FieldSuggestionRepository.ts';
import { refusal } from '../utils/errors.ts';
import { registerAssetProxies } from './assetProxies.ts';
import type { ServerContext } from './context.ts';

/** Fonts, logos and remembered texts: each account's own, and one space that all guests share. */
export function registerAssets(server: ServerContext): void {
  registerFonts(server);
  registerAssetProxies(server);
  registerLogos(server);
  registerFieldSuggestions(server);
}

function registerFonts({ app, auth, container }: ServerContext): void {
  const uploads = container.resolve('fileUploadService');

  app.get('/api/fonts', async (request, response) => {
    response.json({ status: 'ok', fonts: await uploads.listFonts(auth.getUserId(request)) });
  });

  const save = refusing('error', async (request, response) => {
    const { file } = request;
    if (!file) throw refusal('No font file provided');
    const font = await uploads.saveFont(auth.getUserId(request), file.originalname, file.buffer);
    response.json({ status: 'ok', message: `Font "${font.name}" uploaded successfully`, font });
  });
  // The upload step has to run first: save reads the request.file that it leaves behind.
  app.post('/api/fonts/upload', upload('font'), save);

  const remove = refusing('error', async (request, response) => {
    // A request without a body gets the refusal below instead of failing in the destructuring.
    const { name, filename } = request.body ?? {};
    if (!name) throw refusal('Font name required');
    await uploads.deleteFont(auth.getUserId(request), { name, filename });
    response.json({ status: 'ok', message: `Font "${name}" deleted` });
  });
  app.post('/api/fonts/delete', remove);
}

function registerLogos({ app, auth, container }: ServerContext): void {
  const uploads = container.resolve('fileUploadService');

  // The parameter stands for one path segment, so this route doesn't catch /api/logos/file/white,
  // which belongs to the next one.
  app.get('/api/logos/:logoType', async (request, response) => {
    response.json(await uploads.checkLogo(auth.getUserId(request), request.params.logoType));
  });

  app.get('/api/logos/file/:logoType', async (request, response) => {
    const logo = await uploads.getLogo(auth.getUserId(request), request.params.logoType);
    // With no-store the browser keeps no copy, so a newly uploaded logo shows under the unchanged
    // address.
    if (logo) response.set('Cache-Control', 'no-store').type(logo.mimeType).send(logo.data);
    else response.status(404).type('text/plain').send('Logo not found');
  });

  const save = refusing('error', async (request, response) => {
    const { file } = request;
    if (!file) throw refusal('No file uploaded');
    // Goes by the file's name, in upper or lower case: LOGO.PNG passes, logo.png.jpg doesn't.
    if (!/\.png$/i.test(file.originalname)) throw refusal('Only PNG files allowed');
    // An upload without a type counts as white; the delete route has no such default and passes on
    // what it gets.
    const url = await uploads.saveLogo(auth.getUserId(request), request.body.type ?? 'white', file.buffer);
    response.json({ status: 'ok', url });
  });
  app.post('/api/logos/upload', upload('logo'), save);

  const remove = refusing('error', async (request, response) => {
    await uploads.deleteLogo(auth.getUserId(request), request.body?.type);
    response.json({ status: 'ok' });
  });
  app.post('/api/logos/delete', remove);
}

/**
 * Holds for template, field name and text together: 10 + 10 + 19,980 characters just pass, and one
 * more gives 413.
 */
const LONGEST_SUGGESTION = 20_000;
const SUGGESTION = ['template', 'field_name', 'suggestion_text'] as const;

function registerFieldSuggestions({ app, auth, container }: ServerContext): void {
  const suggestions = new FieldSuggestionRepository(container.resolve('database').getDb());

  app.get('/api/field-suggestions/:template', (request, response) => {
    const found = suggestions.of(auth.getUserId(request), request.params.template);
    response.json({ status: 'ok', suggestions: found });
  });

  const save = refusing('error', (request, response) => {
    const { template, field_name: field, suggestion_text: text } = typedIn(request, ...SUGGESTION);
    // Only these two are required: an empty text is passed on to be saved.
    if (!template || !field) throw refusal('Template and field_name required');
    if (template.length + field.length + text.length > LONGEST_SUGGESTION) throw refusal('The text is too long', 413);
    suggestions.save(auth.getUserId(request), template, field, text);
    response.json({ status: 'ok', message: 'Suggestion saved' });
  });
  app.post('/api/field-suggestions', save);

  const remove = refusing('error', (request, response) => {
    // The text plays no part here: account, template and field name pick what is deleted.
    const { template, field_name: field } = typedIn(request, ...SUGGESTION);
    if (!template || !field) throw refusal('Template and field_name required');
    suggestions.delete(auth.getUserId(request), template, field);
    response.json({ status: 'ok', message: 'Suggestion deleted' });
  });
  app.delete('/api/field-suggestions', remove);
}
