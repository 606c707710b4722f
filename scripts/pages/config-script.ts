const KEYS = ['API_URL', 'MARKETPLACE_BASE_URL', 'VAPID_PUBLIC_KEY', 'SENTRY_DSN', 'GEOCODER_URL', 'TILE_URL'] as const;

/** The text of `/config.js`: what differs between deployments of one build. */
export function configScript(settings: Record<string, string | undefined>): string {
  const config = Object.fromEntries(KEYS.map((key) => [key, settings[key] ?? '']));
  return `globalThis.__RUNTIME_CONFIG__ = ${JSON.stringify(config)};\nconsole.log('[Runtime Config] Loaded');\n`;
}
