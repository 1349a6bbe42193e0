import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { ConfigService } from '../ConfigService.ts';
import { LookSettings } from './LookSettings.ts';
import { normalizeRenderBackgroundSetting } from './renderBackground.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
db.exec("INSERT INTO users (id, email, password_hash, name, render_token) VALUES (1, 'a@t', 'x', 'x', 'x')");
const configService = new ConfigService(join(db.name, '../config.json'));
const look = new LookSettings(configService, db);
const NOBODY = 99;

test('what the database refuses is a failure, and the settings document keeps what it had', () => {
  assert.throws(() => look.saveBrandColours(NOBODY, ['#fff']), /FOREIGN KEY/);
  assert.throws(() => look.saveGlobalFont(NOBODY, { family: 'Inter' }), /FOREIGN KEY/);
  assert.deepEqual(configService.getConfig(), {});
});

test('a font from before moves into the database', () => {
  configService.saveConfig({ user_fonts: { 1: { family: 'Old' } } });
  assert.deepEqual(look.loadGlobalFontForUser(1), { family: 'Old' });
  configService.saveConfig({});
  assert.deepEqual(look.loadGlobalFontForUser(1), { family: 'Old' });
});

test('readers make do with whatever the settings document holds', () => {
  configService.saveConfig({ user_colors: 'none', color_profiles: { 1: [null, { name: 'A' }] }, brand_colours: [3] });
  assert.deepEqual(
    [look.colours(1), look.colourProfiles(1), look.brandColours(1)],
    [{ enabled: false }, [{ name: 'A' }], []],
  );
  look.saveColours(1, { colors: 1, enabled: true });
  assert.equal(look.colours(1).colors, 1);
});

test('a render background has one form, whatever was stored or sent', () => {
  const transparent = { mode: 'transparent', deviceId: '', deviceLabel: '', renderTarget: 'both' };
  for (const value of [null, [], 7, 'studio', '{"mode":"video-input"}', { mode: 'video-input', deviceId: 7 }]) {
    assert.deepEqual(normalizeRenderBackgroundSetting(value), transparent);
  }
  for (const value of ['chroma-green', { mode: 'chroma-green' }]) {
    assert.deepEqual(normalizeRenderBackgroundSetting(value), { ...transparent, mode: 'chroma-green' });
  }
});
