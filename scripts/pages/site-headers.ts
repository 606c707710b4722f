const POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  // Product pictures and the map's tiles come from elsewhere.
  "img-src 'self' data: blob: https:",
  "font-src 'self' data:",
  "connect-src 'self' https: wss: blob: data:",
  "media-src 'self' blob:",
  "worker-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'self'",
];

const LOCAL_SOURCES = ['localhost', '*.localhost', '127.0.0.1']
  .flatMap((host) => [`http://${host}:*`, `ws://${host}:*`])
  .join(' ');

/**
 * What a server should send with each file of the app; the README has the same for nginx. `consoleOrigins` may show the
 * app in a frame. With `isLocal` its cloud may stand on this machine, without encryption.
 */
export function siteHeaders({ consoleOrigins = '', isLocal = false } = {}): Record<string, string> {
  const policy = [...POLICY, `frame-ancestors 'self' ${consoleOrigins.replaceAll(',', ' ')}`.trim()].join('; ');
  return {
    'Content-Security-Policy': isLocal ? policy.replaceAll(/(?<=img-src|connect-src)/g, ` ${LOCAL_SOURCES}`) : policy,
    // Printers over Bluetooth stay allowed: browsers know no word for them here.
    'Permissions-Policy': 'camera=(self), geolocation=(self), serial=(self), microphone=()',
    // The map's tiles are refused to a page that does not say where it stands.
    'Referrer-Policy': 'strict-origin-when-cross-origin',
    'X-Content-Type-Options': 'nosniff',
  };
}
