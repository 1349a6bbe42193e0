// The network comes first: what is kept here only answers when the network fails.
const CACHE = 'torva-v17';
const ESSENTIAL = ['/manifest.json', '/Resources/Logo.png', '/js/event-client.min.js', '/css/inter.css'];

/** Live pages: a controller or an output must never start from an old copy. */
const FRESH_PATHS = [
  '/',
  '/controller',
  '/controller.html',
  '/stage-timer',
  '/StageTimer.html',
  '/prompter',
  '/Prompter.html',
];
const NEVER_STORED = /^\/(api|downloads|functions|1|2)\/|socket\.io/;
/**
 * The desktop decides what its window does at a login page: it has to see the request. And what a page gives up frees its
 * connection only when it never went through here: a few slow media would take all that the browser opens.
 */
const UNTOUCHED = /socket\.io|^(\/website)?\/login$|^\/api\/tricaster-connections\/[^/]+\//i;
const WRITING_METHODS = ['POST', 'PUT', 'PATCH', 'DELETE'];

function shouldCacheRequest(request) {
  const { origin, pathname } = new URL(request.url);
  return (
    request.method === 'GET' &&
    request.mode !== 'navigate' &&
    origin === location.origin &&
    !FRESH_PATHS.includes(pathname) &&
    !NEVER_STORED.test(pathname)
  );
}

async function storeEssentials() {
  try {
    const cache = await caches.open(CACHE);
    console.log('[SW] Caching essential assets');
    await cache.addAll(ESSENTIAL);
    console.log('[SW] Essential assets cached');
  } catch (error) {
    console.error('[SW] Failed to cache some assets:', error);
  }
  await skipWaiting();
}

async function takeOver() {
  for (const name of await caches.keys()) {
    if (!name.startsWith('torva-') || name === CACHE) continue;
    console.log('[SW] Deleting old cache:', name);
    await caches.delete(name);
  }
  await clients.claim();
}

async function store(request, response) {
  try {
    const cache = await caches.open(CACHE);
    await cache.put(request, response);
  } catch (error) {
    console.debug('[SW] Cache error (ignored):', error);
  }
}

async function answerApi(request) {
  try {
    return await fetch(request);
  } catch {
    return Response.json({ error: 'offline', message: 'You are offline' }, { status: 503 });
  }
}

async function answerPage(event) {
  const { request } = event;
  try {
    const response = await fetch(request);
    if (response.ok && shouldCacheRequest(request)) event.waitUntil(store(request, response.clone()));
    return response;
  } catch {
    const stored = await caches.match(request);
    // A page that was loaded again in a moment without its server tries once more by itself.
    const headers = { 'Content-Type': 'text/plain', Refresh: '2' };
    const unavailable = { status: 503, statusText: 'Service Unavailable', headers };
    return stored ?? new Response('Offline - resource not cached', unavailable);
  }
}

addEventListener('install', (event) => {
  console.log('[SW] Installing service worker...');
  // A key that changes the air must not wait until the browser has woken this worker.
  event.addRoutes?.(WRITING_METHODS.map((requestMethod) => ({ condition: { requestMethod }, source: 'network' })));
  event.waitUntil(storeEssentials());
});

addEventListener('activate', (event) => {
  console.log('[SW] Activating service worker...');
  event.waitUntil(takeOver());
});

addEventListener('fetch', (event) => {
  const { method, url } = event.request;
  const { origin, pathname } = new URL(url);
  if (method !== 'GET' || origin !== location.origin || UNTOUCHED.test(pathname)) return;
  event.respondWith(pathname.startsWith('/api/') ? answerApi(event.request) : answerPage(event));
});

addEventListener('message', (event) => {
  if (event.data === 'skipWaiting') event.waitUntil(skipWaiting());
  if (event.data === 'clearCache') {
    event.waitUntil(caches.delete(CACHE).then(() => console.log('[SW] Cache cleared')));
  }
  if (event.data === 'forceRefresh') event.waitUntil(forceRefresh());
});

async function forceRefresh() {
  await caches.delete(CACHE);
  for (const page of await clients.matchAll()) page.postMessage('cacheCleared');
}
