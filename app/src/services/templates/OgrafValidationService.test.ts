/*
 * Writes small graphics to disk and compares the issues that validation finds in them. A
 * conforming manifest is the base, and a case changes a part of it or the module's text, so an
 * exact list also shows that nothing else is reported. The service's own rules are tested with the
 * official schema switched off; other tests leave it on.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { GRAPHIC_MODULE, graphicManifest } from '../../../../tests/support/graphicFiles.ts';
import { OgrafValidationService } from './OgrafValidationService.ts';

const root = mkdtempSync(join(tmpdir(), 'torva-validation-'));
after(() => rmSync(root, { recursive: true }));

const MANIFEST = JSON.parse(graphicManifest());

/** A graphic's folder with the manifest as given and the module's text; gives the manifest's path. */
function graphic(manifest: unknown, source = GRAPHIC_MODULE): string {
  // A new folder for each graphic, so that one case can't find another's module.
  const folder = mkdtempSync(join(root, 'graphic-'));
  writeFileSync(join(folder, 'graphic.mjs'), source);
  writeFileSync(join(folder, 'manifest.ograf.json'), JSON.stringify(manifest));
  return join(folder, 'manifest.ograf.json');
}

const service = new OgrafValidationService();
const codesOf = (issues: { code: string; path: string }[]) => issues.map(({ code, path }) => `${code} ${path}`);
/**
 * Keeps to the service's own rules and shortens an issue to its code and place, such as
 * `manifest.id /id`.
 */
const without = async (manifest: unknown, source?: string) => {
  const { issues } = await service.validatePackage(graphic(manifest, source), { officialSchema: false });
  return codesOf(issues);
};

test('a conforming graphic passes, official schema included, without a network', async () => {
  const { issues, strict } = await service.validatePackage(graphic(MANIFEST), { requireOfficialSchema: true });
  assert.deepEqual([issues, strict], [[], true]);
});

test('an empty manifest is told everything it lacks, in order', async () => {
  // What is absent is reported twice, first as missing and then by the rule for its value; both
  // groups follow the same order of fields.
  assert.deepEqual(await without({}), [
    'manifest.required /$schema',
    'manifest.required /id',
    'manifest.required /name',
    'manifest.required /main',
    'manifest.required /supportsRealTime',
    'manifest.required /supportsNonRealTime',
    'manifest.schema_url /$schema',
    'manifest.id /id',
    'manifest.name /name',
    'manifest.main /main',
    'manifest.render_support_type /supportsRealTime',
    'manifest.render_support_type /supportsNonRealTime',
  ]);
});

test('each fault of a manifest is named at its place', async () => {
  // Each entry is laid over the conforming manifest. `v_extra` passes for its prefix, and a step
  // count of -1 is allowed while -2 and 1.5 are not. Of the custom actions, index 1 has no id, and
  // 2 and 3 repeat that of 0, so both repeats are reported.
  const cases: [Record<string, unknown>, string[]][] = [
    [{ extra: 1, v_extra: 1 }, ['manifest.vendor_prefix /extra']],
    [{ id: 'a/b' }, ['manifest.id_slash /id']],
    [{ main: '../graphic.mjs' }, ['manifest.main_traversal /main']],
    [{ main: '.' }, ['manifest.main_missing /main']],
    [{ supportsRealTime: false }, ['manifest.no_render_mode /']],
    [{ author: { name: ' ' } }, ['manifest.author /author']],
    [{ stepCount: -1 }, []],
    [{ stepCount: -2 }, ['manifest.step_count /stepCount']],
    [{ stepCount: 1.5 }, ['manifest.step_count /stepCount']],
    [{ schema: { type: 'string' } }, ['manifest.data_schema /schema']],
    [
      { thumbnails: {}, actionDurations: 1 },
      ['manifest.action_durations /actionDurations', 'manifest.thumbnails /thumbnails'],
    ],
    [
      { customActions: [{ id: 'a' }, {}, { id: 'a' }, { id: 'a' }] },
      [1, 2, 3].map((index) => `manifest.custom_action_${index === 1 ? 'id' : 'duplicate'} /customActions/${index}/id`),
    ],
  ];
  for (const [fault, expected] of cases) assert.deepEqual(await without({ ...MANIFEST, ...fault }), expected);
  // An array is an object to `typeof`, so it has to be turned away by a check of its own.
  for (const manifest of [[], null, 3]) assert.deepEqual(await without(manifest), ['manifest.not_object /']);
});

test('a module must default-export an element with every method of its render modes', async () => {
  // `HTMLElementary` merely begins like `HTMLElement`: comparing the beginning of the name would
  // let it pass. The empty class body lacks the six methods as well.
  assert.deepEqual(await without(MANIFEST, 'class Lower extends HTMLElementary {}'), [
    'module.default_export /main',
    'module.html_element /main',
    ...Array(6).fill('module.required_method /main'),
  ]);
  const nonRealTime = await service.validatePackage(graphic({ ...MANIFEST, supportsNonRealTime: true }));
  assert.deepEqual(
    nonRealTime.issues.map(({ message }) => message),
    ['Graphic module must implement goToTime().', 'Graphic module must implement setActionsSchedule().'],
  );
  // The form that bundlers write: the class is declared by itself and becomes the default in an
  // export list.
  const bundled = `${GRAPHIC_MODULE.replace('export default class', 'class G')} export { other, G as default };`;
  assert.deepEqual(await without(MANIFEST, bundled), []);
});

test('the official schema is held against manifests that claim it', async () => {
  // `text` is no JSON Schema type, and the issue has to point at the nested place where it stands.
  const faulty = graphic({ ...MANIFEST, schema: { type: 'object', properties: { name: { type: 'text' } } } });
  const report = await service.validatePackage(faulty);
  assert.ok(report.issues.some(({ code, path }) => code === 'schema.enum' && path === '/schema/properties/name/type'));
});

test('a manifest that is no JSON is one issue', async () => {
  // Written by hand, as `graphic` puts out valid JSON whatever it is given.
  const folder = join(root, 'broken');
  mkdirSync(folder);
  writeFileSync(join(folder, 'a.ograf.json'), '{');
  const report = await service.validatePackage(join(folder, 'a.ograf.json'));
  assert.deepEqual([report.manifest, report.valid, codesOf(report.issues)], [null, false, ['manifest.parse /']]);
});
