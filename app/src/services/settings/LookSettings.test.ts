/*
 * Checks that LookSettings reports failed writes, moves older values from the settings document
 * into the database, and copes with malformed or unreadable documents; the form of a render
 * background is checked as well. The tests share one database and one document and run in order:
 * the second works with user 1 and the third with user 2, so what one has moved does not disturb
 * the other.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { ConfigService } from '../ConfigService.ts';
import { LookSettings } from './LookSettings.ts';
import { normalizeRenderBackgroundSetting } from './renderBackground.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
/**
 * Settings refer to an account by a foreign key, so the two users must exist before anything can
 * be saved for them.
 */
const user = db.prepare("INSERT INTO users (id, email, password_hash, name, render_token) VALUES (?, ?, 'x', 'x', ?)");
for (const id of [1, 2]) user.run(id, `${id}@t`, String(id));
const document = join(db.name, '../config.json');
const configService = new ConfigService(document);
const look = new LookSettings(configService, db);
/**
 * No such row was inserted, so writing for this id breaks the foreign key.
 */
const NOBODY = 99;

test('what the database refuses is a failure', () => {
  assert.throws(() => look.saveColours(NOBODY, { enabled: true }), /FOREIGN KEY/);
  assert.throws(() => look.saveBrandColours(NOBODY, ['#fff']), /FOREIGN KEY/);
  assert.throws(() => look.saveGlobalFont(NOBODY, { family: 'Inter' }), /FOREIGN KEY/);
});

test('what accounts from before have in the document of all moves into the database, and no change is written there', () => {
  // Reading is also what moves the values, so the first call does more than look.
  const seen = () => [
    look.colours(1).colors,
    look.colourProfiles(1),
    look.brandColours(1),
    look.loadGlobalFontForUser(1),
  ];
  const before = [1, [{ name: 'A', colors: 1 }], ['#111'], { family: 'Old' }] as const;
  const [colors, profiles, colours, font] = before;
  configService.saveConfig({
    user_colors: { 1: { colors } },
    color_profiles: { 1: profiles },
    brand_colours: { 1: colours },
    user_fonts: { 1: font },
  });
  assert.deepEqual(seen(), before);
  // With the document emptied, the same values can only come from the database.
  configService.saveConfig({});
  assert.deepEqual(seen(), before);

  // Were a save to write to the document as well, the file would be back by the last assertion.
  rmSync(document);
  look.saveColours(1, { colors: 2, enabled: true });
  look.saveColourProfile(1, { name: 'A', colors: 2 });
  look.saveBrandColours(1, ['#222']);
  look.saveGlobalFont(1, 'New');
  assert.deepEqual(seen(), [2, [{ name: 'A', colors: 2 }], ['#222'], 'New']);
  assert.ok(!existsSync(document));
});

test('readers make do with whatever the settings document holds, and without it', () => {
  // Three wrong shapes: text instead of a record, a null among the profiles, and a list instead of
  // a record by user.
  configService.saveConfig({ user_colors: 'none', color_profiles: { 2: [null, { name: 'A' }] }, brand_colours: [3] });
  assert.deepEqual(
    [look.colours(2), look.colourProfiles(2), look.brandColours(2)],
    [{ enabled: false }, [{ name: 'A' }], []],
  );
  look.saveColours(2, { colors: 1, enabled: true });
  assert.equal(look.colours(2).colors, 1);

  rmSync(document);
  mkdirSync(document); // so that nobody can read it
  configService.reload();
  assert.equal(look.colours(2).colors, 1);
});

test('a render background has one form, whatever was stored or sent', () => {
  const transparent = { mode: 'transparent', deviceId: '', deviceLabel: '', renderTarget: 'both' };
  // The last two ask for a video input without a usable device: one names none, the other gives a
  // number instead of text.
  for (const value of [null, [], 7, 'studio', '{"mode":"video-input"}', { mode: 'video-input', deviceId: 7 }]) {
    assert.deepEqual(normalizeRenderBackgroundSetting(value), transparent);
  }
  for (const value of ['chroma-green', { mode: 'chroma-green' }]) {
    assert.deepEqual(normalizeRenderBackgroundSetting(value), { ...transparent, mode: 'chroma-green' });
  }
});
