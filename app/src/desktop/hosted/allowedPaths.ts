const SCHEDULER_PATHS = /^\/api\/playlist-scheduler(\/block|\/fallback)?$/;
const CHAT_PATHS = [
  /^\/api\/friends(\/pending|\/request|\/accept|\/decline|\/\d+)?$/,
  /^\/api\/message\/(send|history\/\d+|team|clear)$/,
  /^\/api\/templates\/share-package(\/[\da-fA-F-]{36})?$/,
  /^\/api\/teams(\/\d+\/members|\/invitations(\/accept|\/\d+)?)?$/,
];

/** Dot segments are resolved; the host is never taken from the text. */
const parsed = (path: string) => new URL(path, 'https://localhost');

/** The path as it goes to the hosted service; throws for everything that pages have no business with. */
export function normalizeRemoteApiPath(path: string): string {
  if (!path.startsWith('/api/playlist-scheduler')) throw new Error('Unsupported desktop API path.');
  const { pathname, search } = parsed(path);
  if (!SCHEDULER_PATHS.test(pathname)) throw new Error('Unsupported scheduler API path.');
  return pathname + search;
}

export function normalizeRemoteChatApiPath(path: string): string {
  if (!path.startsWith('/api/')) throw new Error('Unsupported desktop chat API path.');
  const { pathname, search, searchParams } = parsed(path);
  if (!CHAT_PATHS.some((allowed) => allowed.test(pathname))) throw new Error('Unsupported chat API path.');
  if (search && pathname !== '/api/message/team') {
    throw new Error('Query strings are only supported for team message history.');
  }
  const keys = [...searchParams.keys()];
  if (search && (keys.some((key) => key !== 'teamId') || !/^\d+$/.test(searchParams.get('teamId') ?? ''))) {
    throw new Error('Invalid team message history query.');
  }
  return pathname + search;
}
