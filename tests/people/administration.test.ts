/*
 * Checks the administrator routes and the profile route against one running server whose settings
 * allow an administrator to sign in. The administrator, ann and ben get their credentials once,
 * before the tests, and the tests share these accounts and the server's data. Requests go through
 * one helper that answers with a pair of status and body. The order counts: the second test
 * deletes ben for good, and the last one works with ann, who has to be left.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { load } from 'js-yaml';
import {
  ADMIN,
  ask as askAt,
  registerAccount,
  signInAdmin,
  type TestAccount,
  WITH_ADMIN,
} from '../support/accounts.ts';
import { startTestServer, type TestServer } from '../support/startTestServer.ts';

let server: TestServer;
let admin: Record<string, string>;
let ann: TestAccount;
let ben: TestAccount;
before(async () => {
  server = await startTestServer({ env: WITH_ADMIN });
  admin = await signInAdmin(server.url);
  ann = await registerAccount(server.url, 'ann@example.com');
  ben = await registerAccount(server.url, 'ben@example.com');
});
after(() => server.stop());

const ask = (...asked: [route: string, headers: Record<string, string>, body?: object]) => askAt(server.url, ...asked);

test('nobody but administrators gets anything from their routes', async () => {
  // The routes come from the API description, so an administrator route described there is tested
  // without a change here. The length check keeps the loop from passing on an empty list.
  const document = load(readFileSync(new URL('../../app/swagger.yaml', import.meta.url), 'utf8')) as { paths: object };
  const described = Object.entries(document.paths).filter(([path]) => path.startsWith('/api/admin/'));
  assert.ok(described.length > 0);
  // Parameters shared by a whole path stand beside its operations. They are taken out, or the loop
  // below would send them as an HTTP method.
  for (const [path, { parameters, ...operations }] of described) {
    for (const method of Object.keys(operations)) {
      const route = `${method.toUpperCase()} ${path.replace(/\{\w+\}/g, '1')}`;
      assert.deepEqual(await ask(route, {}), [401, { error: 'Authentication required' }], route);
      assert.deepEqual(await ask(route, ann.headers), [403, { error: 'Admin access required' }], route);
    }
  }
});

test('an administrator removes an account but never the own one, and sees what stays of its team', async () => {
  const [, { team }] = await ask('POST /api/teams', ben.headers, { name: 'Studio' });
  await ask(`POST /api/teams/${team.id}/members/add`, ben.headers, { email: ann.email });
  // Reads the first team of the administrator's list and drops its other fields, so the same call
  // can be compared before and after the owner is removed.
  const teamSeen = async () => {
    const [, { teams }] = await ask('GET /api/admin/teams', admin);
    const { name, owner_email, owner_name, member_count } = teams[0];
    return { name, owner_email, owner_name, member_count };
  };
  assert.deepEqual(await teamSeen(), { name: 'Studio', owner_email: ben.email, owner_name: 'ben', member_count: 2 });
  const [, mine] = await ask('GET /api/teams', ann.headers);
  assert.deepEqual(
    mine.teams.map((own: { name: string; member_count: number }) => [own.name, own.member_count]),
    [
      ['Studio', 2],
      ["ann's Team", 1],
    ],
  );

  const emails = async () => (await ask('GET /api/admin/users', admin))[1].users.map((user: TestAccount) => user.email);
  // Newest account first, so the administrator comes last; the deletion of the own account below
  // relies on that.
  assert.deepEqual(await emails(), [ben.email, ann.email, ADMIN.email]);
  const [, { users }] = await ask('GET /api/admin/users', admin);
  assert.deepEqual(Object.keys(users[0]), ['id', 'email', 'name', 'is_admin', 'created_at', 'last_login']);
  const removal = `DELETE /api/admin/users/${ben.id}`;
  assert.equal((await ask(removal, admin))[0], 200);
  assert.deepEqual(await ask(removal, admin), [404, { error: 'User not found' }]);
  const own = `DELETE /api/admin/users/${users.at(-1).id}`;
  assert.deepEqual(await ask(own, admin), [400, { error: 'Cannot delete your own account' }]);
  assert.deepEqual(await emails(), [ann.email, ADMIN.email]);

  // The team outlives its owner: the owner fields turn null and the count falls from 2 to 1.
  assert.deepEqual(await teamSeen(), { name: 'Studio', owner_email: null, owner_name: null, member_count: 1 });
  const [, { members }] = await ask(`GET /api/admin/teams/${team.id}/members`, admin);
  assert.deepEqual(
    members.map(({ email, role }: { email: string; role: string }) => [email, role]),
    [[ann.email, 'member']],
  );
});

test('people change their name, and their address stays what desktops and invitations know', async () => {
  const save = (body: object) => ask('PUT /api/user/profile', ann.headers, body);
  const nameNow = async () => (await ask('GET /api/auth/me', ann.headers))[1].user.name;
  assert.equal((await save({ name: ' Ann <b>Müller</b> ', email: ann.email }))[0], 200);
  assert.equal(await nameNow(), 'Ann <b>Müller</b>');
  // Each body breaks one rule: another address, no name, a name of 5000 characters.
  for (const refused of [
    { name: 'Other', email: 'other@example.com' },
    { email: ann.email },
    { name: 'x'.repeat(5000) },
  ]) {
    const [status, { message }] = await save(refused);
    assert.equal(status, 400);
    assert.ok(message);
  }
  // A refused body changes nothing, so not even the valid name 'Other' was saved.
  assert.equal(await nameNow(), 'Ann <b>Müller</b>');
});
