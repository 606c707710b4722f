import { existsSync, readFileSync } from 'node:fs';
import { APP_ORIGIN } from '../environment.ts';

/** The API that the built pages were pointed at, from their `config.js`. */
export function readApiUrl(configFile: string): string {
  const script = existsSync(configFile) ? readFileSync(configFile, 'utf8') : '';
  return /"API_URL":\s*"([^"]*)"/.exec(script)?.[1] ?? '';
}

/** Every HTTPS address is allowed anyway; a cloud on plain HTTP must be named. */
function plainHttpSources(apiUrl: string): { hosts: string[]; sockets: string[] } {
  const api = URL.parse(apiUrl);
  if (api?.protocol !== 'http:') return { hosts: [], sockets: [] };
  const localPictures = api.hostname.endsWith('.localhost') ? [`http://imagekit.localhost:${api.port || 80}`] : [];
  return { hosts: [api.origin, ...localPictures], sockets: [`ws://${api.host}`] };
}

export function contentSecurityPolicy(apiUrl: string): string {
  const { hosts, sockets } = plainHttpSources(apiUrl);
  const own = ["'self'", APP_ORIGIN];
  const directives = {
    'default-src': own,
    'script-src': [...own, "'wasm-unsafe-eval'"],
    'style-src': [...own, "'unsafe-inline'"],
    'img-src': [...own, 'data:', 'blob:', 'https:', ...hosts],
    'font-src': [...own, 'data:'],
    'connect-src': [...own, 'https:', 'wss:', 'blob:', ...hosts, ...sockets],
    'media-src': [...own, 'blob:'],
    'worker-src': [...own, 'blob:'],
    'frame-ancestors': own,
    'object-src': ["'none'"],
  };
  return Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources.join(' ')}`)
    .join('; ');
}
