// Keeps the whole app on the device, so that a till starts, and opens every screen, with no network.

// The build fills in both.
const CACHE_VERSION = '__BUILD_VERSION__';
const BUILD_FILES = [];

const CACHE_PREFIX = 'vuno-pos-';
const CACHE_NAME = CACHE_PREFIX + CACHE_VERSION;
const CDN_CACHE_NAME = 'tavo-pos-cdn-v1';
const CDN_CACHE_MAX_ENTRIES = 400;
const STATIC_ASSETS = ['/', '/index.html'];
// A line that is up but carries nothing must not hold the till back.
const NETWORK_PATIENCE_MS = 2000;

self.addEventListener('install', (event) => {
  console.log('[SW] Installing version', CACHE_VERSION);
  event.waitUntil(cacheBuild());
  self.skipWaiting();
});

async function cacheBuild() {
  try {
    await (await caches.open(CACHE_NAME)).addAll([...STATIC_ASSETS, ...BUILD_FILES]);
  } catch (error) {
    console.warn('[SW] Could not cache the app:', error);
    // Half a new version must not replace a whole old one; the page asks again in a minute.
    if (!self.registration.active) return;
    await caches.delete(CACHE_NAME);
    throw error;
  }
}

self.addEventListener('message', (event) => {
  if (event.data?.type === 'SKIP_WAITING') self.skipWaiting();
});

self.addEventListener('activate', (event) => event.waitUntil(Promise.all([dropOldCaches(), self.clients.claim()])));

async function dropOldCaches() {
  const others = (await caches.keys()).filter((name) => name !== CACHE_NAME && name !== CDN_CACHE_NAME);
  // A page in mid-sale stays on the version before and may still load parts of it.
  const previous = others.findLast((name) => name.startsWith(CACHE_PREFIX));
  await Promise.all(others.filter((name) => name !== previous).map((name) => caches.delete(name)));
}

self.addEventListener('fetch', (event) => {
  const answer = handlerFor(event.request)?.(event.request);
  if (answer) event.respondWith(answer);
});

function handlerFor(request) {
  const url = new URL(request.url);
  if (request.method !== 'GET' || !url.protocol.startsWith('http')) return null;
  if (url.href.includes('/media/imagekit/auth')) return null;
  if (url.hostname.includes('imagekit')) return deliveryImage;
  if (isForeignTraffic(url)) return null;
  // These carry their content's hash in their name: a cached copy is the fresh one.
  if (url.pathname.startsWith('/assets/')) return cacheFirst;
  if (request.headers.get('Accept')?.includes('text/html') || /(\.html|\/)$/.test(url.href)) return page;
  if (request.cache === 'reload' || request.cache === 'no-cache' || /\.m?js$/.test(url.href)) return networkFirst;
  return asset;
}

const isForeignTraffic = (url) =>
  url.hostname.startsWith('api.') ||
  url.port === '3001' ||
  /^\/(api|socket\.io)\//.test(url.pathname) ||
  url.href.includes('/marketplace-promotions/') ||
  (url.origin !== self.location.origin && !url.hostname.includes('fonts'));

async function cached(request) {
  const options = { ignoreVary: true };
  return (await caches.match(request, { ...options, cacheName: CACHE_NAME })) ?? caches.match(request, options);
}

async function fetchAndKeep(request) {
  const response = await fetch(request);
  if (response.ok) {
    const copy = response.clone();
    caches
      .open(CACHE_NAME)
      .then((cache) => cache.put(request, copy))
      .catch((error) => console.warn('[SW] Could not cache', request.url, error));
  }
  return response;
}

async function networkFirst(request, fallbackPath) {
  const copy = (await cached(request)) ?? (fallbackPath && (await cached(fallbackPath)));
  const fresh = fetchAndKeep(request);
  if (!copy) return fresh;
  return new Promise((resolve) => {
    setTimeout(resolve, NETWORK_PATIENCE_MS, copy);
    fresh.then(
      (response) => resolve(response.status >= 500 ? copy : response),
      () => resolve(copy),
    );
  });
}

const page = (request) => networkFirst(request, '/');

const cacheFirst = async (request) => (await cached(request)) ?? fetchAndKeep(request);

const asset = (request) => cacheFirst(request).catch(async () => (await cached('/')) ?? Response.error());

async function deliveryImage(request) {
  const cache = await caches.open(CDN_CACHE_NAME);
  const copy = await cache.match(request.url);
  if (copy) return copy;
  try {
    const response = await fetch(request.url, { mode: 'cors', credentials: 'omit' });
    if (isCacheableImage(response)) {
      await cache.put(request.url, response.clone());
      const surplus = (await cache.keys()).slice(0, -CDN_CACHE_MAX_ENTRIES);
      await Promise.all(surplus.map((key) => cache.delete(key)));
    }
    return response;
  } catch {
    const miss = { status: 504, statusText: 'cdn-cache-miss', headers: { 'X-Tavo-Cdn-Cache': 'miss' } };
    return fetch(request).catch(() => new Response(null, miss));
  }
}

const isCacheableImage = (response) =>
  response.status === 200 &&
  (response.type === 'cors' || response.type === 'basic') &&
  !response.headers.get('Content-Type')?.includes('text/html');

self.addEventListener('push', (event) => {
  const payload = event.data?.text() ? event.data.json() : {};
  if (payload.silent === true || payload.data?.silent === true) return;
  event.waitUntil(
    self.registration.showNotification(payload.title || 'Tavo POS', {
      body: payload.body || 'You have a new notification',
      tag: payload.tag || 'default',
      icon: '/icon-192.png',
      badge: '/icon-192.png',
      data: payload,
      requireInteraction: false,
    }),
  );
});

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(showApp());
});

async function showApp() {
  const root = new URL('/', self.location.origin).href;
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  return windows.find((client) => client.url === root)?.focus() ?? self.clients.openWindow('/');
}
