// Keeps the whole app on the device, so that a till starts, and opens every screen, with no network.

// The build fills these in.
const CACHE_VERSION = '__BUILD_VERSION__';
const BUILD_FILES = [];
const BUILD_BYTES = 0;

const CACHE_PREFIX = 'vuno-pos-';
const CACHE_NAME = CACHE_PREFIX + CACHE_VERSION;
const CDN_CACHE_NAME = 'tavo-pos-cdn-v1';
const CDN_CACHE_MAX_ENTRIES = 400;
// The configuration too: a start page without it does not know which cloud the till belongs to.
const STATIC_ASSETS = ['/', '/index.html', '/config.js'];
// A line that is up but carries nothing must not hold the till back.
const NETWORK_PATIENCE_MS = 2000;
// Few, so that the till's own requests still get through on a slow line.
const FETCHES_AT_ONCE = 4;
// Held by each page that a newer build has taken over from.
const PREVIOUS_BUILD_LOCK = 'vuno-pos-previous-build';
// An empty cache whose name says when, and how much room was missed: on a full disk nothing can be written into it. It
// goes with the next build that takes over.
const FULL_DISK_NOTE = 'tavo-pos-disk-full-';
const REST_AFTER_FULL_DISK_MS = 6 * 60 * 60 * 1000;
const ROOM_FOR_SALES_BYTES = 16 * 1024 * 1024;

self.addEventListener('install', (event) => {
  console.log('[SW] Installing version', CACHE_VERSION);
  // Calls to the cloud are never answered from here, and would wait until this worker has started.
  event.addRoutes?.([
    { condition: { requestMethod: 'POST' }, source: 'network' },
    { condition: { urlPattern: { pathname: '/api/*' } }, source: 'network' },
  ]);
  event.waitUntil(install());
  self.skipWaiting();
});

async function missingOf(paths) {
  const cache = await caches.open(CACHE_NAME);
  const held = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
  return paths.filter((path) => !held.has(path));
}

/** Goes on where an earlier try was cut off. */
async function cacheFiles(paths) {
  const cache = await caches.open(CACHE_NAME);
  const missing = await missingOf(paths);
  const fetchFile = async (path) => {
    // Whatever is written into a cache after its deletion still takes up the disk.
    if (!(await caches.has(CACHE_NAME))) throw new Error('The build gave way to a sale');
    await cache.add(path);
  };
  const fetchInTurn = async () => {
    try {
      while (missing.length > 0) await fetchFile(missing.shift());
    } finally {
      // After a failure the others stop too.
      missing.length = 0;
    }
  };
  const failure = (await Promise.allSettled(Array.from({ length: FETCHES_AT_ONCE }, fetchInTurn))).find(
    ({ status }) => status === 'rejected',
  );
  if (failure) throw failure.reason;
}

const warnUncached = (error) => console.warn('[SW] Could not cache the app:', error);

const isFull = (error) => error.name === 'QuotaExceededError';

const fullDiskNotes = async () => (await caches.keys()).filter((name) => name.startsWith(FULL_DISK_NOTE));

async function noteFullDisk() {
  const earlier = await fullDiskNotes();
  await caches.open(`${FULL_DISK_NOTE}${Date.now()}-${BUILD_BYTES + ROOM_FOR_SALES_BYTES}`);
  await Promise.all(earlier.map((name) => caches.delete(name)));
}

async function wasDiskFullLately() {
  const timeOf = (name) => Number.parseInt(name.slice(FULL_DISK_NOTE.length), 10);
  const isRecent = (name) => Math.abs(Date.now() - timeOf(name)) < REST_AFTER_FULL_DISK_MS;
  return (await fullDiskNotes()).some(isRecent);
}

const isBuildWhole = async () => (await missingOf([...STATIC_ASSETS, ...BUILD_FILES])).length === 0;

async function fetchBuild() {
  // Each try would fill the disk anew, and no sale could be saved meanwhile.
  if (await wasDiskFullLately()) throw new Error('The disk was full a short while ago');
  const paths = [...STATIC_ASSETS, ...BUILD_FILES];
  const { quota = Number.POSITIVE_INFINITY, usage = 0 } = await navigator.storage.estimate();
  if (quota - usage < BUILD_BYTES + ROOM_FOR_SALES_BYTES && (await missingOf(paths)).length > 0) {
    throw new DOMException('The build would leave no room for sales', 'QuotaExceededError');
  }
  await cacheFiles(paths);
}

let isInstalling = false;

/**
 * Drops the pictures and each build but this one, that which runs the till while this one is being fetched, and that of
 * a page in mid-sale. Resolves with whether anything went.
 */
async function makeRoom() {
  const { held = [] } = await navigator.locks.query();
  const builds = (await caches.keys()).filter((name) => name.startsWith(CACHE_PREFIX));
  const running = builds.indexOf(CACHE_NAME) - Number(isInstalling);
  const oldest = running - Number(held.some(({ name }) => name === PREVIOUS_BUILD_LOCK));
  const spare = builds.filter((name, place) => name !== CACHE_NAME && (place < oldest || place > running));
  const dropped = await Promise.all([CDN_CACHE_NAME, ...spare].map((name) => caches.delete(name)));
  return dropped.includes(true);
}

/** The note too needs a little of the room that the build has taken. */
async function giveUpOnBuild() {
  const cache = await caches.open(CACHE_NAME);
  if (isInstalling) await caches.delete(CACHE_NAME);
  else await cache.delete((await cache.keys()).at(-1));
  await noteFullDisk();
}

async function fetchBuildIfItFits() {
  try {
    await fetchBuild().catch(async (error) => {
      if (!isFull(error) || !(await makeRoom())) throw error;
      await fetchBuild();
    });
    return true;
  } catch (error) {
    warnUncached(error);
    if (isFull(error)) await giveUpOnBuild().catch(warnUncached);
    return false;
  }
}

let caching = null;

/** Resolves with whether the whole build is on the device. */
function cacheBuild() {
  caching ??= fetchBuildIfItFits().finally(() => {
    caching = null;
  });
  return caching;
}

async function install() {
  // At a first visit the line belongs to the sign-in and the register; the page asks for the rest when they are up.
  if (!self.registration.active) return cacheFiles(STATIC_ASSETS).catch(warnUncached);
  isInstalling = true;
  if (await cacheBuild()) return;
  // Half a new version must not replace a whole old one; the page asks again in a minute.
  await caches.delete(CACHE_NAME);
  throw new Error('The new version could not be fetched whole');
}

self.addEventListener('message', (event) => {
  const answerWith = (work) => event.waitUntil(work.then((answer) => event.ports[0]?.postMessage(answer)));
  if (event.data?.type === 'SKIP_WAITING') self.skipWaiting();
  if (event.data?.type === 'CACHE_BUILD') answerWith(cacheBuild());
  if (event.data?.type === 'IS_BUILD_WHOLE') answerWith(isBuildWhole());
  // A sale needs it: a newer build must not take it at once.
  if (event.data?.type === 'MAKE_ROOM') answerWith(makeRoom().finally(() => noteFullDisk().catch(warnUncached)));
});

self.addEventListener('activate', (event) => {
  isInstalling = false;
  event.waitUntil(Promise.all([dropOldCaches(), self.clients.claim()]));
});

async function dropOldCaches() {
  const others = (await caches.keys()).filter((name) => name !== CACHE_NAME && name !== CDN_CACHE_NAME);
  // A page in mid-sale stays on the version before and may still load parts of it.
  const previous = others.findLast((name) => name.startsWith(CACHE_PREFIX));
  await Promise.all(others.filter((name) => name !== previous).map((name) => caches.delete(name)));
}

self.addEventListener('fetch', (event) => {
  const answer = handlerFor(event.request)?.(event.request, event);
  if (answer) event.respondWith(answer);
});

function handlerFor(request) {
  const url = new URL(request.url);
  if (request.method !== 'GET' || !url.protocol.startsWith('http')) return null;
  if (url.href.includes('/media/imagekit/auth')) return null;
  if (url.hostname.includes('imagekit')) return deliveryImage;
  if (isForeignTraffic(url) || isSidePage(url)) return null;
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

// Not the app: offline, the start page would take their place.
const isSidePage = ({ pathname }) => /^\/(side\/|download$|(?!index\.html)[\w-]+\.html$)/.test(pathname);

const ownCopy = (request) => caches.match(request, { ignoreVary: true, cacheName: CACHE_NAME });

const cached = async (request) => (await ownCopy(request)) ?? caches.match(request, { ignoreVary: true });

// A site in mid-release may answer with an error, or with its start page in place of a script.
const isNoScript = (request, { ok, headers }) =>
  /\.m?js$/.test(request.url) && !(ok && !headers.get('Content-Type')?.includes('text/html'));

async function fetchAndKeep(request) {
  const response = await fetch(request);
  if (response.ok && !isNoScript(request, response)) {
    const copy = response.clone();
    caches
      .open(CACHE_NAME)
      .then((cache) => cache.put(request, copy))
      .catch((error) => console.warn('[SW] Could not cache', request.url, error));
  }
  return response;
}

function freshOrCopy(fresh, copy, isUseless = ({ status }) => status >= 500) {
  if (!copy) return fresh;
  return new Promise((resolve) => {
    setTimeout(resolve, NETWORK_PATIENCE_MS, copy);
    fresh.then(
      (response) => resolve(isUseless(response) ? copy : response),
      () => resolve(copy),
    );
  });
}

async function networkFirst(request) {
  const copy = await cached(request);
  return freshOrCopy(
    fetchAndKeep(request),
    copy,
    (response) => response.status >= 500 || isNoScript(request, response),
  );
}

async function page(request, event) {
  const startPage = await ownCopy('/');
  // A whole build gives way only to a whole newer one, which comes with its own worker.
  if (startPage && (await missingOf(BUILD_FILES)).length === 0) return startPage;
  // A newer start page is shown but not kept: offline it would ask for scripts that only its own worker brings.
  if (startPage) return freshOrCopy(fetch(request), startPage);

  // The first install was cut off, or the caches were emptied since.
  event.waitUntil(cacheBuild());
  const copy = (await cached(request)) ?? (await cached('/'));
  return freshOrCopy(fetchAndKeep(request), copy);
}

const cacheFirst = async (request) => (await cached(request)) ?? fetchAndKeep(request);

const asset = (request) => cacheFirst(request).catch(async () => (await cached('/')) ?? Response.error());

async function deliveryImage(request, event) {
  const cache = await caches.open(CDN_CACHE_NAME);
  const copy = await cache.match(request.url);
  if (copy) return copy;
  try {
    const response = await fetch(request.url, { mode: 'cors', credentials: 'omit' });
    if (isCacheableImage(response)) {
      // It is shown before it is kept, and on a full disk all the same.
      event.waitUntil(
        keepImage(cache, request.url, response.clone()).catch((error) =>
          console.warn('[SW] Could not cache', request.url, error),
        ),
      );
    }
    return response;
  } catch {
    const miss = { status: 504, statusText: 'cdn-cache-miss', headers: { 'X-Tavo-Cdn-Cache': 'miss' } };
    return fetch(request).catch(() => new Response(null, miss));
  }
}

async function keepImage(cache, url, response) {
  await cache.put(url, response);
  const surplus = (await cache.keys()).slice(0, -CDN_CACHE_MAX_ENTRIES);
  await Promise.all(surplus.map((key) => cache.delete(key)));
}

const isCacheableImage = (response) =>
  response.status === 200 &&
  (response.type === 'cors' || response.type === 'basic') &&
  !response.headers.get('Content-Type')?.includes('text/html');

self.addEventListener('push', (event) => {
  const payload = event.data?.text() ? event.data.json() : {};
  event.waitUntil(tellPages({ ...payload, ...payload.data }));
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

const openWindows = () => self.clients.matchAll({ type: 'window', includeUncontrolled: true });

// An open till must act on a suspension or a new role, not only show it.
async function tellPages(message) {
  if (message.type !== 'sync') return;
  for (const client of await openWindows()) client.postMessage(message);
}

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  const message = { ...event.notification.data, ...event.notification.data?.data };
  event.waitUntil(tellPages({ ...message, tapped: true }));
  event.waitUntil(showApp());
});

async function showApp() {
  const root = new URL('/', self.location.origin).href;
  const windows = (await openWindows()).filter((client) => client.frameType !== 'nested');
  // A till at work stands on some screen of its own; a second window would take its database over.
  const open = windows.find((client) => client.url === root) ?? windows[0];
  return open?.focus() ?? self.clients.openWindow('/');
}
