// Lifts the splash, and in a browser keeps the page on the newest service worker.
(() => {
  const JUST_OPENED_MS = 3000;
  const UPDATE_CHECK_MS = 60000;
  const BUILD_RETRY_MS = 75000;
  const TAKEOVER_RETRY_MS = 5000;
  const SALE_CHECK_MS = 1000;
  const ANSWER_MS = 2000;
  // Time to read the change and hand over the receipt.
  const HANDS_OFF_MS = 30000;
  const TYPING_PAUSE_MS = 300000;

  // The service worker's name for this page's build.
  const BUILD = `vuno-pos-${document.currentScript?.dataset.build}`;

  const workspaceIsUp = new Promise((resolve) => addEventListener('workspace-up', resolve, { once: true }));

  function hideSplash() {
    const splash = document.getElementById('splash');
    if (!splash) return;
    splash.style.opacity = '0';
    splash.style.pointerEvents = 'none';
    setTimeout(() => {
      splash.style.display = 'none';
    }, 300);
  }

  const isLocalHost = () => /^(localhost$|127\.0\.0\.1$|192\.168\.)/.test(location.hostname);

  async function removeWorkers() {
    for (const registration of await navigator.serviceWorker.getRegistrations()) await registration.unregister();
    for (const name of (await window.caches?.keys()) ?? []) await caches.delete(name);
  }

  let typedAt = Number.NEGATIVE_INFINITY;
  let touchedAt = Number.NEGATIVE_INFINITY;
  // The site has gone on to another build, and this page lacks a part of its own: what is typed can't be finished here.
  let isStranded = false;
  function forgetInput() {
    typedAt = Number.NEGATIVE_INFINITY;
    touchedAt = Number.NEGATIVE_INFINITY;
  }
  addEventListener('input', () => {
    typedAt = performance.now();
  });
  // A reload asks for the passcode, so it must not come while somebody types that, or has just done so.
  for (const type of ['keydown', 'pointerdown']) {
    addEventListener(type, () => (touchedAt = performance.now()), { capture: true, passive: true });
  }

  function isBusy() {
    const now = performance.now();
    // What was typed in a sale ends with it.
    if (window.__POS_PENDING_SALE__) {
      typedAt = Number.NEGATIVE_INFINITY;
      touchedAt = now;
    }
    // An update that the app is applying ends in its own reload, after the backup and the sign-out.
    if (window.__POS_PENDING_SALE__ || window.__POS_UPDATING__) return true;
    // A half-filled form would be lost with the page. Some object by themselves.
    if (!dispatchEvent(new Event('may-reload', { cancelable: true }))) return true;
    return !isStranded && (now - touchedAt < HANDS_OFF_MS || now - typedAt < TYPING_PAUSE_MS);
  }

  let reloadTimer;
  function reloadBetweenSales() {
    clearTimeout(reloadTimer);
    if (isBusy()) reloadTimer = setTimeout(reloadBetweenSales, SALE_CHECK_MS);
    else location.reload();
  }

  function showUpdateBanner(onUpdate) {
    if (document.getElementById('update-notification') || window.__POS_UPDATING__) return;
    const banner = document.getElementById('update-template').content.firstElementChild.cloneNode(true);
    banner.querySelector('#update-btn').addEventListener('click', onUpdate);
    // On a phone it would lie on the amount to pay.
    const giveWayToSale = () => {
      banner.hidden = Boolean(window.__POS_PENDING_SALE__);
    };
    giveWayToSale();
    const timer = setInterval(giveWayToSale, SALE_CHECK_MS);
    banner.querySelector('#dismiss-btn').addEventListener('click', () => {
      clearInterval(timer);
      banner.remove();
    });
    document.body.append(banner);
  }

  function askWorker(worker, type) {
    const { port1, port2 } = new MessageChannel();
    worker?.postMessage({ type }, [port2]);
    return new Promise((resolve) => {
      port1.onmessage = ({ data }) => resolve(data);
    });
  }

  /** Undefined from an earlier worker, which does not say. */
  const findWorkerBuild = () =>
    Promise.race([
      askWorker(navigator.serviceWorker.controller, 'WHICH_BUILD'),
      new Promise((resolve) => setTimeout(resolve, ANSWER_MS)),
    ]);

  /** Has the worker fetch every screen once the first is up, and again until it has them all. */
  function keepBuild(registration) {
    const timer = setInterval(ask, BUILD_RETRY_MS);
    async function ask() {
      if (!(await askWorker(registration.active, 'CACHE_BUILD'))) return;
      clearInterval(timer);
      window.__POS_BUILD_HELD__ = true;
      dispatchEvent(new Event('build-held'));
    }
    void workspaceIsUp.then(() => navigator.serviceWorker.ready).then(ask);
    addEventListener('online', ask);
  }

  /** Of the page that a reload would bring, where that is not this one or the worker's own. */
  async function isNewerPageHere() {
    const page = await (await fetch('/')).text();
    const build = `vuno-pos-${page.match(/data-build="(\w+)"/)?.[1]}`;
    return build !== BUILD && build !== (await findWorkerBuild());
  }

  let isLooking = false;
  /** A release may have taken from the site what this device did not have yet. */
  async function replaceIncompletePage() {
    if (isStranded || isLooking) return;
    isLooking = true;
    isStranded = window.__POS_NEW_VERSION_HELD__ || (await isNewerPageHere().catch(() => false));
    isLooking = false;
    if (isStranded) reloadBetweenSales();
  }

  async function followWorker() {
    const workers = navigator.serviceWorker;
    const loadedAt = Date.now();
    let userActive = false;
    for (const type of ['click', 'keydown', 'scroll', 'touchstart']) {
      addEventListener(
        type,
        () => {
          userActive = true;
        },
        { once: true, passive: true },
      );
    }

    let controlled = Boolean(workers.controller);
    let replaced = false;
    workers.addEventListener('controllerchange', async () => {
      const isFirst = !controlled;
      controlled = true;
      const build = (await findWorkerBuild()) ?? (isFirst ? BUILD : '');
      // Mostly at a first visit it is the one that runs already: a reload would only interrupt the sign-in.
      if (build === BUILD || replaced) return;
      replaced = true;
      window.__POS_NEW_VERSION_HELD__ = true;
      dispatchEvent(new Event('new-version-held'));
      // The worker keeps this page's build for as long as the page lives.
      navigator.locks?.request(BUILD, { mode: 'shared' }, () => new Promise(() => {}));
      reloadBetweenSales();
    });

    addEventListener('vite:preloadError', replaceIncompletePage);
    addEventListener('part-missing', replaceIncompletePage);

    const registration = await workers.register('/service-worker.js');
    console.log('[PWA] ServiceWorker registration successful');

    const activateWaiting = () => registration.waiting?.postMessage({ type: 'SKIP_WAITING' });
    function handleUpdate() {
      const reloaded = performance.getEntriesByType('navigation')[0]?.type === 'reload';
      if (userActive && !reloaded && Date.now() - loadedAt >= JUST_OPENED_MS) {
        showUpdateBanner(() => {
          forgetInput();
          if (replaced) location.reload();
          else activateWaiting();
        });
        return;
      }
      console.log('[PWA] Auto-updating to new version...');
      activateWaiting();
    }

    // Fails whenever the till is offline, which is normal.
    const lookForUpdate = () => registration.update().catch(() => {});
    // The first worker has only just been fetched.
    if (!registration.installing) lookForUpdate();
    keepBuild(registration);
    setInterval(lookForUpdate, UPDATE_CHECK_MS);
    // A request at the wrong moment keeps the worker before at work, and Chrome then lets the new one wait for minutes.
    setInterval(activateWaiting, TAKEOVER_RETRY_MS);
    if (registration.waiting) handleUpdate();
    registration.addEventListener('updatefound', () => {
      const worker = registration.installing;
      worker?.addEventListener('statechange', () => {
        if (worker.state === 'installed' && workers.controller) handleUpdate();
      });
    });
  }

  addEventListener('load', () => {
    // An app that takes longer lifts it itself.
    setTimeout(() => document.getElementById('root').firstChild && hideSplash(), 500);
    // The desktop host serves the pages from disk.
    if (!navigator.serviceWorker || window.__DESKTOP_HOST__) return;
    const work = isLocalHost() ? removeWorkers() : followWorker();
    work.catch((error) => console.warn('[PWA] ServiceWorker registration failed:', error));
  });
})();
