/*
 * Checks the room that an account has for what it keeps, and that its files go when a team or the
 * account is deleted. The first test fills the room with a file that is merely long, tries
 * everything that stores something, then makes room and tries the same again. The second deletes a
 * team and an account and later leaves folders behind for the next start to find. Files are looked
 * at and changed directly in the server's folder, while requests go through the API.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { ask as askAt, registerAccount, signInAdmin, type TestAccount, WITH_ADMIN } from '../support/accounts.ts';
import { databaseOf } from '../support/databaseOf.ts';
import { graphicFiles, writeFiles } from '../support/graphicFiles.ts';
import { rawZip } from '../support/rawZip.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
before(async () => {
  server = await startTestServer({ env: WITH_ADMIN });
});
after(() => server.stop());

const ask = (...asked: [route: string, headers: Record<string, string>, body?: object]) => askAt(server.url, ...asked);
const inData = (...path: string[]) => join(server.folder, 'dist/app', ...path);

/**
 * Gives the status only. No `Content-Type` is set, since `fetch` derives it from the form together
 * with the boundary between its parts.
 */
async function upload({ headers }: TestAccount, route: string, field: string, file: File): Promise<number> {
  const body = new FormData();
  body.append(field, file);
  return (await fetch(`${server.url}/api/${route}/upload`, { method: 'POST', headers, body })).status;
}
const graphic = (name: string) => {
  const files = Object.entries(graphicFiles()).map(([path, data]) => ({ name: path, data }));
  return new File([new Uint8Array(rawZip(files))], `${name}.zip`);
};
const bringTemplate = (account: TestAccount, name: string) => upload(account, 'templates', 'template', graphic(name));

/**
 * The files may still be there when the request is answered, so this looks again every 20 ms until
 * none is left.
 */
async function untilGone(paths: string[]): Promise<void> {
  while (paths.some((path) => existsSync(path))) await setTimeout(20);
}

test('an account has one room for all that it keeps, and who fills his still plays, deletes and signs in', async () => {
  const ann = await registerAccount(server.url, 'ann@example.com');
  const ben = await registerAccount(server.url, 'ben@example.com');
  const rows = (text: string) => [{ id: 1, template: 'x', f0: text }];
  const save = ({ headers }: TestAccount, filename: string, text = 'Hello') =>
    ask('POST /api/playlist/save', headers, { filename, playlist: rows(text) });
  const [, { team }] = await ask('POST /api/teams', ann.headers, { name: 'Studio' });
  await ask(`POST /api/teams/${team.id}/members/add`, ann.headers, { email: ben.email });
  // Saved while there is room, and long, so that it can be replaced by something shorter once the
  // room is used up.
  assert.equal((await save(ann, 'early', 'x'.repeat(100_000)))[0], 200);
  // Put there directly, as an upload would have to get past the limit that this is meant to
  // exceed.
  writeFiles(inData('UserTemplates', `team_${team.id}`, 'Huge'), graphicFiles());
  const film = inData('UserTemplates', `team_${team.id}`, 'Huge/film.mov');
  writeFileSync(film, '');
  // The length counts, not the blocks on the disk: 2 * 1024 ** 3 is 2,147,483,648 bytes.
  truncateSync(film, 2 * 1024 ** 3); // takes no room

  // The new team becomes the active one, so the template below goes to a team whose own folder is
  // empty. That it is refused shows that the room belongs to the owner and covers all his teams.
  await ask('POST /api/teams', ann.headers, { name: 'Another' });
  const booking = { dateKey: '2030-01-01', slot: 1, playlist: rows('Hello') };
  // Six ways to store something, one after the other. The fifth is sent by Ben but is for Ann's
  // team, so it has to count against her room. The same six are asked again once there is room.
  const statuses = async () => [
    await bringTemplate(ann, 'small'),
    await upload(ann, 'fonts', 'font', new File(['font'], 'Own.ttf')),
    (await save(ann, 'late'))[0],
    (await ask('POST /api/playlist-scheduler/block', ann.headers, { ...booking, scope: 'personal' }))[0],
    (await ask('POST /api/playlist-scheduler/block', ben.headers, { ...booking, teamId: team.id }))[0],
    (await ask('POST /api/settings/notes', ann.headers, { value: 'Hello' }))[0],
  ];
  assert.deepEqual(await statuses(), Array(6).fill(413));
  assert.match((await save(ann, 'late'))[1].message, /no room left/);

  // Ben's own playlist counts against his own room, which Ann's files don't touch.
  assert.equal((await save(ben, 'own'))[0], 200);
  // Replaces 100,000 characters by 7. What makes the whole smaller is let through even when
  // nothing is left.
  assert.equal((await save(ann, 'early', 'shorter'))[0], 200);
  assert.equal(
    (await ask('POST /api/playlist/open', ann.headers, { file: 'early.json' }))[1].playlist[0].f0,
    'shorter',
  );
  assert.equal((await ask('POST /api/update', ann.headers, { template: 'x', f0: 'On air' }))[0], 200);
  assert.equal(
    (await ask('POST /api/auth/login', {}, { email: 'ANN@example.com', password: 'correct horse' }))[0],
    200,
  );

  // `Huge` lies with the first team and is deleted from whichever team is active, so this has to
  // come first.
  await ask(`POST /api/teams/switch/${team.id}`, ann.headers);
  assert.equal((await ask('POST /api/templates/delete', ann.headers, { name: 'Huge' }))[0], 200);
  assert.deepEqual(await statuses(), Array(6).fill(200));

  // Stretches the font that was uploaded a moment ago. The refusal that follows shows that fonts
  // count too, and by their present length instead of the one they came with.
  truncateSync(inData('Fonts', `user_${ann.id}`, 'Own.ttf'), 2 * 1024 ** 3);
  assert.equal(await bringTemplate(ann, 'next'), 413);
  assert.equal((await ask('POST /api/fonts/delete', ann.headers, { name: 'Own' }))[0], 200);
  assert.equal((await save(ann, 'next'))[0], 200);
});

test('what a deleted team or account brought along is deleted with it, also after a start', async () => {
  const admin = await signInAdmin(server.url);
  const cy = await registerAccount(server.url, 'cy@example.com');
  const dan = await registerAccount(server.url, 'dan@example.com');
  const [, { team: shared }] = await ask('POST /api/teams', cy.headers, { name: 'Shared' });
  await ask(`POST /api/teams/${shared.id}/members/add`, cy.headers, { email: dan.email });
  // Each upload goes to the team made just before it, so the order of these lines decides which
  // folder gets what.
  assert.equal(await bringTemplate(cy, 'shared'), 200);
  const [, { team: alone }] = await ask('POST /api/teams', cy.headers, { name: 'Alone' });
  assert.equal(await bringTemplate(cy, 'alone'), 200);
  const [, { team: ended }] = await ask('POST /api/teams', cy.headers, { name: 'Ended' });
  assert.equal(await bringTemplate(cy, 'ended'), 200);
  assert.equal(await upload(cy, 'fonts', 'font', new File(['font'], 'Own.ttf')), 200);
  assert.equal(await upload(cy, 'logos', 'logo', new File(['logo'], 'own.png')), 200);
  const folderOf = ({ id }: { id: number }) => inData('UserTemplates', `team_${id}`);
  const own = ['Fonts', 'Logos'].map((kind) => inData(kind, `user_${cy.id}`));
  // Makes sure that everything was there, or its absence later on would prove nothing.
  assert.ok([...own, ...[shared, alone, ended].map(folderOf)].every((path) => existsSync(path)));

  assert.equal((await ask(`DELETE /api/teams/${ended.id}`, cy.headers))[0], 200);
  await untilGone([folderOf(ended)]);
  assert.equal((await ask(`DELETE /api/admin/users/${cy.id}`, admin))[0], 200);
  // Cy was alone in this team, so it goes with the account, unlike the shared one that Dan is
  // still in.
  await untilGone([...own, folderOf(alone)]);
  assert.ok(existsSync(folderOf(shared)), 'a colleague works with it');

  // A backup that was put back may know less than there is.
  const db = databaseOf(server);
  // Another person now has Cy's number. The token from before must not open that account, hence
  // the 401 below.
  db.prepare("INSERT INTO users (id, email) VALUES (?, 'new@example.com')").run(cy.id);
  db.close();
  assert.equal((await ask('GET /api/auth/me', cy.headers))[0], 401);
  const left = [folderOf(ended), inData('Fonts', 'user_99999')];
  // Without `recursive` this throws if the folder exists, so it also confirms that the one of the
  // ended team was really gone.
  for (const path of left) mkdirSync(path);
  await server.kill();
  server = await startTestServer({ folder: server.folder });
  await fetch(server.url);
  await untilGone([left[0]!]);
  // Has a number far above those given out here, so it may belong to an account that the database
  // doesn't know, and it stays. Looked at only after the other folder has gone, when the clearing
  // has surely begun.
  assert.ok(existsSync(left[1]!));
});
