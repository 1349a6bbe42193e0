/*
 * Runs the template service, its catalog, the metadata updates and the team scopes on a real
 * folder tree and a test database. The tree and the services are made once and shared, so the
 * tests depend on their order. Folders that a test adds to the shared scope are removed again,
 * while the saved orders, the metadata of `Pack` and the overwritten files of `_own` stay as they
 * were left. Copying personal templates works in team folders of its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, mock, test } from 'node:test';
import { graphicFiles, graphicManifest, writeFiles } from '../../../../tests/support/graphicFiles.ts';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { ConfigService } from '../ConfigService.ts';
import { BucketService } from './BucketService.ts';
import { findCustomTemplate } from './customTemplates.ts';
import { OgrafCatalogService } from './OgrafCatalogService.ts';
import { OgrafValidationService } from './OgrafValidationService.ts';
import { TemplateScopes } from './TemplateScopes.ts';
import { TemplateService } from './TemplateService.ts';
import { updateMetadata } from './templateMetadata.ts';

const { database, cleanUp } = openTestDatabase();
const root = mkdtempSync(join(tmpdir(), 'torva-templates-'));
after(() => {
  cleanUp();
  rmSync(root, { recursive: true });
});
const db = database.getDb();
const ann = Number(
  db.prepare("INSERT INTO users (email, password_hash, name, render_token) VALUES ('a@t', 'x', 'x', 'x')").run()
    .lastInsertRowid,
);
const configService = new ConfigService(join(root, 'config.json'));
/**
 * The catalog gets this very object, so a later test can count the examinations by mocking its
 * `examine`.
 */
const validation = new OgrafValidationService();
const roots = { templatesRoot: join(root, 'Templates'), userTemplatesRoot: join(root, 'UserTemplates') };
const catalog = new OgrafCatalogService(validation, roots);
const service = new TemplateService(configService, db, new BucketService(db), catalog);

// `CLOCK.OGRAF.JSON` and the entry `Second-Clock.html` differ from their pages in case and must be
// matched all the same. `Module` names a module that isn't there and `_hidden` begins with an
// underscore: neither may be listed, though both hold a page. `broken.ograf.json` mustn't spoil
// the rest of its folder.
writeFiles(roots.templatesRoot, {
  'AbstractWaves/abstractwaves.html': '',
  'AbstractWaves/template-placement.json': '{"defaultPlacement":"9,9,top-left","defaultDuration":0,"fields":["f0"]}',
  'Clock/clock.html': '',
  'Clock/CLOCK.OGRAF.JSON': graphicManifest(),
  'Clock/graphic.mjs': '',
  'Clock/second-clock.html': '',
  'Clock/other.ograf.json': graphicManifest({ v_torva: { legacyEntry: 'Second-Clock.html' } }),
  'Clock/broken.ograf.json': '{',
  'Module/manifest.ograf.json': graphicManifest({ main: 'graphic.js' }),
  'Module/page.html': '',
  '_hidden/page.html': '',
});
writeFiles(join(roots.templatesRoot, 'News Desk'), {
  ...graphicFiles({
    schema: {
      type: 'object',
      properties: {
        headline: { type: 'string', default: 'Now' },
        secret: { type: 'string', hidden: true },
        placement: {
          type: 'object',
          properties: { x: { type: 'number', default: 3 }, y: { type: 'number', default: 4 } },
        },
      },
    },
  }),
});
const scope = join(roots.userTemplatesRoot, 'team_7');
// A leading underscore hides a folder among the system templates, but not in a scope.
writeFiles(join(scope, '_own'), graphicFiles({ id: 'own' }));
const inner = graphicFiles({ id: 'inner' });
// Some editors begin a file with a byte-order mark.
writeFiles(join(scope, 'Pack/inner graphic'), {
  ...inner,
  'manifest.ograf.json': `\uFEFF${inner['manifest.ograf.json']}`,
});

const filenames = (templates: { filename: string }[]) => templates.map(({ filename }) => filename);

test('system templates are listed with their fields, manifests and placement', async () => {
  const templates = await service.getTemplates();
  assert.deepEqual(filenames(templates), [
    'AbstractWaves/abstractwaves.html',
    'Clock/clock.html',
    'Clock/second-clock.html',
    'News Desk/wrapper.html',
  ]);
  const [waves, clock, second, news] = templates;
  // The duration of 0 is kept and not taken for a missing one, which would give 5 as for the clock
  // below. The placement is `0,0,center` for this template, although its file says `9,9,top-left`.
  assert.deepEqual(
    [waves!.fields, waves!.defaultDuration, waves!.isLivinghold, waves!.defaultPlacement, waves!.templateDescriptor],
    [['f0'], 0, true, '0,0,center', null],
  );
  // The manifest makes it OGraf, but the module is an empty file, so it doesn't meet the standard.
  assert.deepEqual([clock!.isOgraf, clock!.isOgrafStandard, clock!.bucket?.bucket_name], [true, false, 'Standard']);
  assert.deepEqual([clock!.fields, clock!.defaultDuration], [['f0', 'f1'], 5]);
  assert.deepEqual([second!.name, second!.isOgraf], ['Second Clock', true]);
  // `secret` is hidden and `placement` goes into the position, so one field is left. The schema's
  // defaults 3 and 4 become x and y.
  assert.deepEqual([news!.fields, news!.defaultValues], [['headline'], { headline: 'Now' }]);
  assert.deepEqual([news!.defaultPlacement, news!.bucket], ['3,4,bottom-left', null]);
  const descriptor = news!.templateDescriptor as { mainUrl?: string; manifestPath?: string };
  assert.deepEqual([descriptor.mainUrl, descriptor.manifestPath], ['/templates/News%20Desk/graphic.mjs', undefined]);
});

test('a caller’s changes to his list reach nobody else', async () => {
  const [first] = await service.getTemplates();
  first!.fields.push('mine');
  assert.deepEqual((await service.getTemplates())[0]!.fields, ['f0']);
});

test('a scope adds its own templates, nested graphics included', async () => {
  const custom = (await service.getTemplates(ann, 'team_7')).filter(({ isUserTemplate }) => isUserTemplate);
  assert.deepEqual(filenames(custom), [
    'UserTemplates/team_7/_own/wrapper.html',
    '@ograf/UserTemplates/team_7/Pack/inner%20graphic/manifest.ograf.json',
  ]);
});

test('a template is found and described by its folder and by either kind of name', async () => {
  const pack = join(scope, 'Pack');
  const inner = '@ograf/UserTemplates/team_7/Pack/inner%20graphic/manifest.ograf.json';
  const listed = async () => {
    const all = await service.loadUserTemplates('team_7');
    const { name, defaultPlacement, defaultDuration } = all.find(({ filename }) => filename === inner)!;
    return [name, defaultPlacement, defaultDuration];
  };
  // The first folder below the scope decides: `Pack` is found by the third name too, though it
  // holds no `page.html`.
  for (const name of ['Pack', inner, 'UserTemplates/team_7/Pack/page.html']) {
    assert.equal(findCustomTemplate(scope, name).folder, pack);
  }
  const changes = { displayName: 'By folder', defaultPlacement: '1,2,center', defaultDuration: 3 };
  await updateMetadata(findCustomTemplate(scope, 'Pack'), changes);
  assert.deepEqual(await listed(), ['By folder', '1,2,center', 3]);
  // Names no placement, so the earlier `1,2,center` has to survive: changes are merged into what
  // is there.
  await updateMetadata(findCustomTemplate(scope, inner), { displayName: 'By name', defaultDuration: 4 });
  assert.deepEqual(await listed(), ['By name', '1,2,center', 4]);
  // Three updates at once, one field each. If they read the old state together and then wrote, the
  // last would undo the others.
  const atOnce = [{ displayName: 'Mine' }, { defaultPlacement: '3,4,center' }, { defaultDuration: 5 }];
  await Promise.all(atOnce.map((change) => updateMetadata(findCustomTemplate(scope, inner), change)));
  assert.deepEqual(await listed(), ['Mine', '3,4,center', 5]);
  writeFiles(join(scope, 'By hand, 2027'), { 'page.html': '' });
  assert.equal(findCustomTemplate(scope, 'By hand, 2027').name, 'By hand, 2027');
  rmSync(join(scope, 'By hand, 2027'), { recursive: true });
  // `..%2F_own` decodes to a way into the folder beside, which does exist; the name is refused all
  // the same.
  for (const name of ['gone', '@ograf/UserTemplates/team_7/Pack/..%2F_own/manifest.ograf.json']) {
    assert.throws(() => findCustomTemplate(scope, name), /Template not found/, name);
  }
});

test('of several pages in one folder only the one that is meant changes', async () => {
  const board = (id: string) => graphicManifest({ id, name: id });
  // Two pages have a manifest and `plain` has none. The placement file speaks for the whole folder
  // and gives the duration as text, which is listed as the number 7.
  writeFiles(join(scope, 'Sports'), {
    'board.html': '',
    'board.ograf.json': board('Board'),
    'plain.html': '',
    'small.html': '',
    'small.ograf.json': board('Small board'),
    'template-placement.json': '{"defaultDuration":"7"}',
  });
  const name = (page: string) => `UserTemplates/team_7/Sports/${page}.html`;
  await updateMetadata(findCustomTemplate(scope, name('small')), { displayName: 'Corner', defaultDuration: 9 });
  // There is no manifest to carry this name, and it mustn't end up in a neighbour's.
  await updateMetadata(findCustomTemplate(scope, name('plain')), { displayName: 'Has no manifest' });
  const listed = (await service.getTemplates(null, 'team_7')).filter(({ filename }) => filename.includes('Sports'));
  // `Object(null)` gives an empty object, so a page without a descriptor shows `undefined` as its
  // name.
  assert.deepEqual(
    listed.map(({ templateDescriptor, defaultDuration }) => [Object(templateDescriptor).name, defaultDuration]),
    [
      ['Board', 7],
      [undefined, 7],
      ['Corner', 9],
    ],
  );
  rmSync(join(scope, 'Sports'), { recursive: true });
});

test('a user’s order wins over the shared one; what it doesn’t name follows as found', async () => {
  const names = async (userId: number | null) =>
    filenames(await service.getTemplates(userId)).map((name) => name.slice(0, 5));
  service.saveTemplateOrder(['News Desk/wrapper.html']);
  assert.deepEqual(await names(ann), ['News ', 'Abstr', 'Clock', 'Clock']);
  const clock = 'Clock/second-clock.html';
  // The unknown name leaves no gap between the two real ones.
  service.saveTemplateOrder([clock, 'gone.html', 'News Desk/wrapper.html', clock], ann);
  assert.deepEqual(filenames(await service.getTemplates(ann)).slice(0, 2), [clock, 'News Desk/wrapper.html']);
  assert.deepEqual(await names(null), ['News ', 'Abstr', 'Clock', 'Clock']);

  // There is no user 999, and the refused order mustn't become the shared one either.
  assert.throws(() => service.saveTemplateOrder(['x'], 999), /FOREIGN KEY/);
  assert.deepEqual(configService.getConfig().template_order, ['News Desk/wrapper.html']);

  const document = join(root, 'config.json');
  rmSync(document);
  symlinkSync(document, document); // nobody can read it, anybody could replace it
  configService.reload();
  // A document that can't be read counts as no order, so the templates come as found.
  assert.deepEqual(await names(null), ['Abstr', 'Clock', 'Clock', 'News ']);
  // Saving has to fail here, or a new document would replace whatever couldn't be read.
  assert.throws(() => service.saveTemplateOrder(['x']), { code: 'ELOOP' });
});

test('a changed module is checked again, an unchanged one is not read', async () => {
  const manifest = join(scope, '_own/manifest.ograf.json');
  const formatOf = async () => (await catalog.describeManifest(manifest)).format;
  assert.equal(await formatOf(), 'ograf-v1');
  // Without a replacement the mock still calls the real method and merely counts.
  const examine = mock.method(validation, 'examine');
  assert.equal(await formatOf(), 'ograf-v1');
  assert.equal(examine.mock.callCount(), 0);
  // The manifest stays as it is; the module's change alone has to bring the new check.
  writeFileSync(join(scope, '_own/graphic.mjs'), 'export default 1');
  assert.equal(await formatOf(), 'torva-legacy');
  writeFileSync(manifest, '{');
  assert.equal(await formatOf(), 'invalid');
});

test('personal templates are copied once into the team, under free names', async () => {
  // `hasEntered` can be absent, since it is asked only when a scope is named.
  const teams = { getActiveTeam: () => ({ id: 8 }), getUserTeams: () => [] } as never;
  const scopes = new TemplateScopes(teams, roots.userTemplatesRoot);
  const team = join(roots.userTemplatesRoot, 'team_8');
  writeFiles(join(roots.userTemplatesRoot, '5'), { 'Lower/a.html': '5', '.staged/a.html': '' });
  writeFiles(team, { 'Lower/a.html': 'team' });
  // Both calls find the copy due. They take turns in the team's queue, and the second sees the
  // marker there, or a `Lower-user-5-2` would appear.
  const resolved = await Promise.all([5, 5].map((userId) => scopes.resolveTemplateScope(userId)));
  assert.deepEqual(resolved[0], { userId: 5, teamId: 8, scopeId: 'team_8' });
  const visible = () =>
    readdirSync(team)
      .filter((name) => !name.startsWith('.'))
      .sort();
  assert.deepEqual(visible(), ['Lower', 'Lower-user-5']);
  // The marker stays, so a copy that the team deleted doesn't come back.
  rmSync(join(team, 'Lower-user-5'), { recursive: true });
  await scopes.resolveTemplateScope(5);
  assert.deepEqual(visible(), ['Lower']);
});

test('a migration that fails leaves nothing behind, and the scope is still answered', async () => {
  const teams = { getActiveTeam: () => ({ id: 9 }) } as never;
  const scopes = new TemplateScopes(teams, roots.userTemplatesRoot);
  writeFiles(join(roots.userTemplatesRoot, '6'), { 'Good/a.html': '' });
  // A marker that can't be written, as on a full disk.
  writeFiles(join(roots.userTemplatesRoot, 'team_9'), { 'Kept/a.html': '' });
  // `existsSync` follows the link and finds nothing, so the copy is due; writing the marker then
  // fails, as `/nowhere` isn't there. By that time `Good` is in place and has to be taken back,
  // and the link goes with it.
  symlinkSync('/nowhere/marker', join(roots.userTemplatesRoot, 'team_9/.legacy-user-6-migrated'));
  assert.equal((await scopes.resolveTemplateScope(6)).scopeId, 'team_9');
  assert.deepEqual(readdirSync(join(roots.userTemplatesRoot, 'team_9')), ['Kept']);
});
