if (!globalThis.__RUNTIME_CONFIG__) {
  globalThis.__RUNTIME_CONFIG__ = { API_URL: '', MARKETPLACE_BASE_URL: '', VAPID_PUBLIC_KEY: '' };
  // By this the app sees that it has to fetch the real one before its first call.
  globalThis.__RUNTIME_CONFIG_FALLBACK__ = globalThis.__RUNTIME_CONFIG__;
  console.warn('[Runtime Config] config.js failed to load; using the fallback');
}
