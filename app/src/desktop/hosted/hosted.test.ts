/*
 * Checks the pure functions that stand between the desktop and the hosted service, without any
 * network: cookie headers are compared as whole strings, and path filters run through a table of
 * accepted and refused paths. An accepted path has to come back unchanged, a refused one has to
 * throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeRemoteApiPath, normalizeRemoteChatApiPath } from './allowedPaths.ts';
import { extractSessionCookie, normalizeCookieHeader } from './cookies.ts';

test('a session cookie is what an answer set last', () => {
  // The empty a= deletes the first a, so a=4 enters the map anew, behind c. Overwriting a without
  // the deletion would have kept its first place.
  assert.equal(normalizeCookieHeader('a=1; b=2; a=; c=3; a=4'), 'b=2; c=3; a=4');
  // A part without a name or without an equals sign is skipped. Only the first equals sign
  // separates, so the last value is 5=6.
  assert.equal(normalizeCookieHeader('a=1; =x; b; a = 5=6 '), 'a=5=6');
  assert.equal(normalizeCookieHeader(undefined), '');
  // Attributes such as Path are cut off before the cookies are joined; otherwise they would count
  // as cookies themselves.
  const set = ['token=; Path=/', 'token=; Path=/; Domain=.example.com', 'token=new; Path=/; HttpOnly', 'lang=en'];
  assert.equal(extractSessionCookie(set), 'token=new; lang=en');
});

test('pages reach only the hosted paths made for them', () => {
  const id = '0f1e2d3c-0000-4000-8000-0123456789AB';
  // A string is the expected return value, a pattern the expected error message. The start of the
  // message tells which check refused the path.
  const cases: [(path: string) => string, string, string | RegExp][] = [
    [normalizeRemoteApiPath, '/api/playlist-scheduler/block?id=4', '/api/playlist-scheduler/block?id=4'],
    [normalizeRemoteApiPath, '/api/playlist-scheduler/../teams', /^Unsupported scheduler API path/],
    [normalizeRemoteApiPath, '/api/playlist-scheduler/%2e%2e/teams', /^Unsupported scheduler API path/],
    [normalizeRemoteApiPath, '/api/playlist-schedulerx', /^Unsupported scheduler API path/],
    [normalizeRemoteApiPath, '/api/teams', /^Unsupported desktop API path/],
    [normalizeRemoteChatApiPath, '/api/message/team?teamId=12', '/api/message/team?teamId=12'],
    [normalizeRemoteChatApiPath, '/api/teams/invitations', '/api/teams/invitations'],
    [normalizeRemoteChatApiPath, '/api/teams/invitations?token=1', /^Query strings are only supported/],
    [normalizeRemoteChatApiPath, `/api/templates/share-package/${id}`, `/api/templates/share-package/${id}`],
    [normalizeRemoteChatApiPath, '/api/message/team?teamId=12&x=1', /^Invalid team message history query/],
    [normalizeRemoteChatApiPath, '/api/message/team?teamId=', /^Invalid team message history query/],
    [normalizeRemoteChatApiPath, '/api/friends?x=1', /^Query strings are only supported/],
    [normalizeRemoteChatApiPath, '/api/friends/abc', /^Unsupported chat API path/],
    [normalizeRemoteChatApiPath, '/api/message/delete', /^Unsupported chat API path/],
    [normalizeRemoteChatApiPath, '//example.com/api/friends', /^Unsupported desktop chat API path/],
  ];
  for (const [allowed, path, expected] of cases) {
    // The path as last argument names the failing row of the table.
    if (typeof expected === 'string') assert.equal(allowed(path), expected);
    else assert.throws(() => allowed(path), { message: expected }, path);
  }
});
