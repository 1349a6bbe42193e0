/*
 * Checks how a descriptor is derived from manifests that are complete, partial or plain nonsense.
 * The position contract and the default duration are tested with tables of a manifest and its
 * expected result, the schema defaults and the whole descriptor with one example each.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildTemplateDescriptor,
  getDefaultDuration,
  getPositionContract,
  getSchemaDefaults,
} from './TemplateDescriptor.ts';

/**
 * Without a placement the property is left out altogether, since the contract asks whether the key
 * exists.
 */
const manifestWith = (placement?: unknown, editor?: unknown) => ({
  schema: { type: 'object', properties: placement === undefined ? {} : { placement } },
  v_torva: { editor },
});

test('the position contract follows the placement property and the editor settings', () => {
  // Each case gives the manifest, then mode, property and default placement. The text "no schema"
  // still counts as a placement: it has no type, and a missing type is taken as "object". An
  // explicit instance-transform wins over a placement that is there.
  const cases: [unknown, [string, string | null, string]][] = [
    [manifestWith({ default: { x: 100, y: 50 } }), ['graphic-data', 'placement', '100,50,bottom-left']],
    [
      manifestWith({ default: { left: 10, bottom: 20, origin: 'top-right' } }),
      ['graphic-data', 'placement', '10,20,top-right'],
    ],
    [
      manifestWith({ type: 'object', properties: { x: { default: 1 }, y: { default: 2 } } }),
      ['graphic-data', 'placement', '1,2,bottom-left'],
    ],
    [manifestWith('no schema'), ['graphic-data', 'placement', '70,70,bottom-left']],
    [manifestWith(), ['instance-transform', null, '0,0,top-left']],
    [manifestWith({ type: 'string', enum: ['left', 'right'] }), ['instance-transform', null, '0,0,top-left']],
    [manifestWith(undefined, { positionProperty: 'pos' }), ['graphic-data', 'pos', '70,70,bottom-left']],
    [manifestWith({}, { positionMode: 'instance-transform' }), ['instance-transform', null, '0,0,top-left']],
    [null, ['instance-transform', null, '0,0,top-left']],
  ];
  for (const [manifest, expected] of cases) {
    const { mode, property, defaultPlacement } = getPositionContract(manifest);
    assert.deepEqual([mode, property, defaultPlacement], expected);
  }
});

test('the duration comes from the program’s own setting, else from the play action', () => {
  const actionDurations = [
    { type: 'stopAction', duration: 1 },
    { type: 'playAction', duration: 2500 },
  ];
  // Zero is a valid setting, while -1 is passed over for the play action, whose 2500 ms become 2.5
  // seconds. With neither, the default of 5 seconds applies.
  const cases: [unknown, number][] = [
    [{ v_torva: { defaultDuration: 0 }, actionDurations }, 0],
    [{ v_torva: { defaultDuration: '7' } }, 7],
    [{ v_torva: { defaultDuration: -1 }, actionDurations }, 2.5],
    [{ v_torva: { defaultDuration: null } }, 5],
    [[], 5],
  ];
  for (const [manifest, seconds] of cases) assert.equal(getDefaultDuration(manifest), seconds);
});

test('schema defaults leave out what has none', () => {
  // The string without a default is left out, but an object yields an empty record even when
  // nothing in it has a default.
  const schema = { properties: { a: { default: [1] }, b: { type: 'string' }, c: { type: 'object' } } };
  assert.deepEqual(getSchemaDefaults(schema), { a: [1], c: {} });
});

test('a manifest that says nothing, or nonsense, still gives a whole descriptor', () => {
  const issues = [{ level: 'error' as const, code: 'manifest.id', path: '/id', message: '' }];
  // The name is a record rather than text, so the file name without its ending steps in. The
  // single error is enough for the legacy format.
  const descriptor = buildTemplateDescriptor({
    manifest: { name: {}, schema: { properties: { f0: 'text' } } },
    manifestPath: '/t/Pack/lower.ograf.json',
    issues,
  });
  assert.deepEqual(
    [descriptor.key, descriptor.name, descriptor.format],
    ['system:lower.ograf.json:unversioned', 'lower', 'torva-legacy'],
  );
  // The property isn't a record, so each attribute takes its fallback and there is no default key.
  assert.deepEqual(descriptor.fields, [{ name: 'f0', title: 'f0', description: '', type: null, hidden: false }]);
});
