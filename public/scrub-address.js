// Takes sign-in credentials out of the address before any other script can see them.
// Stands alone on purpose; the same rules for the running app are in src/services/auth/sign-in/sensitive-keys.ts.
(() => {
  if (typeof window === 'undefined' || !window.history?.replaceState || !window.location.search) return;

  const kinds = Object.entries({
    passcode: /passcode|^pin$|(new|current|old|confirm|staff|login|offline|user|member|store|default|temp|raw)pin$/,
    phone: /^(mobile|(tele|login|user|member|offline)?phone|(phone|mobile)number)$/,
    choices: /^((login|store)?choices|stores|storelist)$/,
  });
  const { pathname, search, hash } = window.location;
  const params = new URLSearchParams(search);
  const found = {};
  let dropped = false;

  for (const [key, value] of [...params]) {
    const name = key.toLowerCase().replace(/[-_\s]/g, '');
    const kind = name.length <= 80 && kinds.find(([, rule]) => rule.test(name))?.[0];
    if (!kind) continue;
    if (value) found[kind] ??= value;
    params.delete(key);
    dropped = true;
  }
  if (!dropped) return;

  if (Object.keys(found).length > 0) {
    window.__pendingStoreLogin = { phone: '', passcode: '', offline: params.get('offline') === '1', ...found };
  }
  const rest = params.toString();
  window.history.replaceState(window.history.state, '', pathname + (rest && `?${rest}`) + hash);
})();
