// Lifts the splash, and in a browser keeps the page on the newest service worker.
(() => {
  const JUST_OPENED_MS = 3000;
  const UPDATE_CHECK_MS = 60000;
  const BUILD_RETRY_MS = 75000;
  const TAKEOVER_RETRY_MS = 5000;
  const SALE_CHECK_MS = 1000;
  // Time to read the change and hand over the receipt.
  const ANSWER_MS = 2000;
  const QUIET_AFTER_SALE_MS = 30000;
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
  function forgetTyping() {
    typedAt = Number.NEGATIVE_INFINITY;
  }
  addEventListener('input', () => {
    typedAt = performance.now();
  });

  function isBusy() {
    // What was typed in a sale ends with it.
    if (window.__POS_PENDING_SALE__) forgetTyping();
    // An update that the app is applying ends in its own reload, after the backup and the sign-out.
    if (window.__POS_PENDING_SALE__ || window.__POS_UPDATING__) return true;
    // A half-filled form would be lost with the page. Some object by themselves.
    const isMissed = !dispatchEvent(new Event('may-reload', { cancelable: true }));
    return isMissed || performance.now() - typedAt < TYPING_PAUSE_MS;
  }

  function reloadBetweenSales() {
    if (!isBusy()) return location.reload();
    let quietMs = 0;
    const timer = setInterval(() => {
      quietMs = isBusy() ? 0 : quietMs + SALE_CHECK_MS;
      if (quietMs < QUIET_AFTER_SALE_MS) return;
      clearInterval(timer);
      location.reload();
    }, SALE_CHECK_MS);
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
      // An earlier worker does not say which build it brings.
      const silence = new Promise((resolve) => setTimeout(resolve, ANSWER_MS, controlled ? '' : BUILD));
      controlled = true;
      const build = await Promise.race([askWorker(workers.controller, 'WHICH_BUILD'), silence]);
      // Mostly at a first visit it is the one that runs already: a reload would only interrupt the sign-in.
      if (build === BUILD || replaced) return;
      replaced = true;
      window.__POS_NEW_VERSION_HELD__ = true;
      dispatchEvent(new Event('new-version-held'));
      // The worker keeps this page's build for as long as the page lives.
      navigator.locks?.request(BUILD, { mode: 'shared' }, () => new Promise(() => {}));
      reloadBetweenSales();
    });

    const registration = await workers.register('/service-worker.js');
    console.log('[PWA] ServiceWorker registration successful');

    const activateWaiting = () => registration.waiting?.postMessage({ type: 'SKIP_WAITING' });
    function handleUpdate() {
      const reloaded = performance.getEntriesByType('navigation')[0]?.type === 'reload';
      if (userActive && !reloaded && Date.now() - loadedAt >= JUST_OPENED_MS) {
        showUpdateBanner(() => {
          forgetTyping();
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
