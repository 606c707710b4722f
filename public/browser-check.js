// Says so where this browser can't run the till, before anybody types a passcode into it. Even a browser that can't
// read the other scripts must read this one, so it keeps to the oldest JavaScript.
(function () {
  var TOO_OLD =
    'This browser is too old for Tavo POS: please use Chrome or Edge 109, Firefox 111, Safari 16.4 (iOS 16.4) or a newer one.';
  var NOT_SECURE = 'Tavo POS can keep no sales on this device from here: please open it by its https:// address.';
  var BLOCKED =
    'Offline storage is blocked in this browser session. Please exit Incognito/Private mode, allow site data for this site, then reload and try again.';
  var NOT_STARTED = 'Tavo POS could not be loaded. Please check the network, then reload this page.';
  var START_MS = 500;

  var notice = null;

  function say(text) {
    if (notice) return;
    notice = document.createElement('div');
    notice.id = 'browser-notice';
    notice.setAttribute('role', 'alert');
    notice.appendChild(document.createElement('p')).appendChild(document.createTextNode(text));
    document.body.appendChild(notice);
  }

  /** The database needs files that are written at once. These signs came with them, or in the same version. */
  function isTooOld() {
    if (!('supports' in (window.CSS || {}))) return true;
    if (CSS.supports('-moz-appearance', 'none')) return !('getDirectory' in (navigator.storage || {}));
    return !CSS.supports('width', '1lh');
  }

  function sayWhenEmpty() {
    var root = document.getElementById('root');
    if (root.firstChild || notice) return;
    say(NOT_STARTED);
    // A slow device may have needed longer.
    new MutationObserver(function () {
      if (notice) notice.parentNode.removeChild(notice);
      notice = null;
    }).observe(root, { childList: true });
  }

  if (window.isSecureContext === false) return say(NOT_SECURE);
  if (isTooOld()) return say(TOO_OLD);
  navigator.storage.getDirectory().then(null, function () {
    say(BLOCKED);
  });
  window.addEventListener('load', function () {
    setTimeout(sayWhenEmpty, START_MS);
  });
})();
