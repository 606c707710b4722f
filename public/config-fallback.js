if (!globalThis.__RUNTIME_CONFIG__) {
  globalThis.__RUNTIME_CONFIG__ = { API_URL: '', MARKETPLACE_BASE_URL: '', VAPID_PUBLIC_KEY: '' };
  console.warn('[Runtime Config] config.js failed to load; using the fallback');
}
