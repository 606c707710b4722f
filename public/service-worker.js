// Keeps the whole app on the device, so that a till starts, and opens every screen, with no network.

// The build fills these in.
const CACHE_VERSION = '__BUILD_VERSION__';
// By path, what runs has the digest of its content.
const BUILD_FILES = {};
const BUILD_BYTES = 0;

const CACHE_PREFIX = 'vuno-pos-';
const CACHE_NAME = CACHE_PREFIX + CACHE_VERSION;
const CDN_CACHE_NAME = 'tavo-pos-cdn-v1';
const CDN_CACHE_MAX_ENTRIES = 400;
// The configuration too: a start page without it does not know which cloud the till belongs to.
const START_PAGES = ['/', '/index.html'];
const STATIC_ASSETS = [...START_PAGES, '/config.js'];
// A line that is up but carries nothing must not hold the till back.
const NETWORK_PATIENCE_MS = 2000;
// Few, so that the till's own requests still get through on a slow line.
const FETCHES_AT_ONCE = 4;
// A page that a newer build has taken over from holds a lock with the name of its own build's cache. Earlier pages hold
// this one, which does not say which build they need.
const UNNAMED_BUILD_LOCK = 'vuno-pos-previous-build';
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
  // A script that is still being copied may end anywhere.
  event.waitUntil(self.isWhole ? install() : Promise.reject(new Error('Only half of the worker has arrived')));
  self.skipWaiting();
});

async function missingOf(paths) {
  const cache = await caches.open(CACHE_NAME);
  const held = new Set((await cache.keys()).map(({ url }) => new URL(url).pathname));
  return paths.filter((path) => !held.has(path));
}

/** Without carriage returns, which some copying programs put into scripts or take out of them. */
async function digestOf(response) {
  const text = (await response.text()).replaceAll('\r', '');
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)));
  return Array.from(digest.slice(0, 8), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

// While a release is copied, a site may answer with an error, or with its start page in place of a file.
const isNoFile = ({ ok, headers }) => !(ok && !headers.get('Content-Type')?.includes('text/html'));

/** Whether the site's answer belongs to this build. */
async function isOfBuild(path, response) {
  // On the way something may have been added to the page, but the mark at its end stays.
  if (START_PAGES.includes(path)) return response.ok && (await response.text()).includes(CACHE_VERSION);
  if (isNoFile(response)) return false;
  return !BUILD_FILES[path] || BUILD_FILES[path] === (await digestOf(response));
}

const isNamedByContent = (path) => path.startsWith('/assets/');

// Where a server says nothing of it, a browser goes on with its own copy, for weeks if the file had an old date.
const PAST_THE_COPY = { cache: 'reload' };
const askFor = (path, request = path) => fetch(request, isNamedByContent(path) ? {} : PAST_THE_COPY);

async function fetchFile(path) {
  const response = await askFor(path);
  if (await isOfBuild(path, response.clone())) return response;
  // The browser may have kept what once stood in for it.
  const fresh = await fetch(path, PAST_THE_COPY);
  if (await isOfBuild(path, fresh.clone())) return fresh;
  throw new Error(`The site does not have this build's ${path}`);
}

/** Goes on where an earlier try was cut off. */
async function cacheFiles(paths) {
  const cache = await caches.open(CACHE_NAME);
  const missing = await missingOf(paths);
  const keepFile = async (path) => {
    const response = await fetchFile(path);
    // Whatever is written into a cache after its deletion still takes up the disk.
    if (!(await caches.has(CACHE_NAME))) throw new Error('The build gave way to a sale');
    await cache.put(path, response);
  };
  const fetchInTurn = async () => {
    try {
      while (missing.length > 0) await keepFile(missing.shift());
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

const allFiles = () => [...STATIC_ASSETS, ...Object.keys(BUILD_FILES)];

const isBuildWhole = async () => (await missingOf(allFiles())).length === 0;

async function fetchBuild() {
  // Each try would fill the disk anew, and no sale could be saved meanwhile.
  if (await wasDiskFullLately()) throw new Error('The disk was full a short while ago');
  const paths = allFiles();
  const { quota = Number.POSITIVE_INFINITY, usage = 0 } = await navigator.storage.estimate();
  if (quota - usage < BUILD_BYTES + ROOM_FOR_SALES_BYTES && (await missingOf(paths)).length > 0) {
    throw new DOMException('The build would leave no room for sales', 'QuotaExceededError');
  }
  await cacheFiles(paths);
}

let isInstalling = false;

/** Tells of a build's cache whether an open page may still load parts of it. */
async function findBuildsInUse() {
  const { held = [] } = await navigator.locks.query();
  const names = held.map(({ name }) => name);
  return (build) => names.includes(build) || names.includes(UNNAMED_BUILD_LOCK);
}

/**
 * Drops the pictures and each build but this one, that which runs the till while this one is being fetched, and those of
 * pages in mid-sale. Resolves with whether anything went.
 */
async function makeRoom() {
  const isInUse = await findBuildsInUse();
  const builds = (await caches.keys()).filter((name) => name.startsWith(CACHE_PREFIX));
  const running = builds[builds.indexOf(CACHE_NAME) - Number(isInstalling)];
  const spare = builds.filter((name) => name !== CACHE_NAME && name !== running && !isInUse(name));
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
  if (event.data?.type === 'WHICH_BUILD') answerWith(Promise.resolve(CACHE_NAME));
  if (event.data?.type === 'IS_BUILD_WHOLE') answerWith(isBuildWhole());
  // A sale needs it: a newer build must not take it at once.
  if (event.data?.type === 'MAKE_ROOM') answerWith(makeRoom().finally(() => noteFullDisk().catch(warnUncached)));
});

self.addEventListener('activate', (event) => {
  isInstalling = false;
  event.waitUntil(Promise.all([dropOldCaches(), self.clients.claim()]));
});

async function dropOldCaches() {
  const isInUse = await findBuildsInUse();
  const others = (await caches.keys()).filter((name) => name !== CACHE_NAME && name !== CDN_CACHE_NAME);
  // The pages that this build takes over from may be in mid-sale, and hold no lock yet.
  const previous = others.findLast((name) => name.startsWith(CACHE_PREFIX));
  await Promise.all(others.filter((name) => name !== previous && !isInUse(name)).map((name) => caches.delete(name)));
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
  if (isNamedByContent(url.pathname)) return cacheFirst;
  // The site may have a newer one, which belongs to another start page.
  if (url.pathname in BUILD_FILES && request.mode !== 'navigate') return ownFirst;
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

async function cached(request) {
  const copy = (await ownCopy(request)) ?? (await caches.match(request, { ignoreVary: true }));
  const { pathname } = new URL(request.url ?? request, self.location.origin);
  // Earlier workers kept what stood in for a script.
  return copy && isNamedByContent(pathname) && isNoFile(copy) ? undefined : copy;
}

async function keep(path, request, response) {
  if (!(await isOfBuild(path, response.clone()))) return;
  const cache = await caches.open(CACHE_NAME);
  await cache.put(request, response);
}

async function fetchAndKeep(request) {
  const path = new URL(request.url).pathname;
  const answer = await askFor(path, request);
  const response = isNamedByContent(path) && isNoFile(answer) ? await fetch(request, PAST_THE_COPY) : answer;
  if (response.ok) {
    keep(path, request, response.clone()).catch((error) => console.warn('[SW] Could not cache', request.url, error));
  }
  return response;
}

function freshOrCopy(fresh, copy, isUseless = isNoFile) {
  if (!copy) return fresh;
  return new Promise((resolve) => {
    setTimeout(resolve, NETWORK_PATIENCE_MS, copy);
    fresh.then(
      (response) => resolve(isUseless(response) ? copy : response),
      () => resolve(copy),
    );
  });
}

const networkFirst = async (request) => freshOrCopy(fetchAndKeep(request), await cached(request));

/** Fails while its scripts are still being copied. */
async function fetchStartPage() {
  const response = await fetch('/', PAST_THE_COPY);
  const scripts = (await response.clone().text()).match(/\/assets\/[\w./-]+\.js/g) ?? [];
  const answers = await Promise.all(scripts.map((path) => fetch(path, { method: 'HEAD', cache: 'no-store' })));
  if (answers.some(isNoFile)) throw new Error('The site has no script for its start page');
  return response;
}

async function page(request, event) {
  const startPage = await ownCopy('/');
  // A whole build gives way only to a whole newer one, which comes with its own worker.
  if (startPage && (await missingOf(Object.keys(BUILD_FILES))).length === 0) return startPage;
  // The first install was cut off, or the caches were emptied since.
  if (!startPage) event.waitUntil(cacheBuild());
  const copy = startPage ?? (await cached(request)) ?? (await cached('/'));
  // A newer start page is shown but not kept: offline it would ask for scripts that only its own worker brings.
  return copy ? freshOrCopy(fetchStartPage(), copy, ({ ok }) => !ok) : fetch(request);
}

const cacheFirst = async (request) => (await cached(request)) ?? fetchAndKeep(request);

const ownFirst = async (request) => (await ownCopy(request)) ?? networkFirst(request);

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

self.isWhole = true;
