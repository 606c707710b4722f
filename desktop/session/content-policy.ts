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

const OWN = ["'self'", APP_ORIGIN];

const policyOf = (directives: Record<string, string[]>): string =>
  Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources.join(' ')}`)
    .join('; ');

/** For the self-contained pages that the app shows in a frame: their inline scripts run, but reach no server. */
export const STATIC_PAGE_POLICY = policyOf({
  'default-src': [...OWN, 'data:', "'unsafe-inline'"],
  'script-src': [...OWN, "'unsafe-inline'"],
  'frame-ancestors': OWN,
  'object-src': ["'none'"],
});

export function appPolicy(apiUrl: string): string {
  const { hosts, sockets } = plainHttpSources(apiUrl);
  return policyOf({
    'default-src': OWN,
    'script-src': [...OWN, "'wasm-unsafe-eval'"],
    'style-src': [...OWN, "'unsafe-inline'"],
    'img-src': [...OWN, 'data:', 'blob:', 'https:', ...hosts],
    'font-src': [...OWN, 'data:'],
    'connect-src': [...OWN, 'https:', 'wss:', 'blob:', 'data:', ...hosts, ...sockets],
    'media-src': [...OWN, 'blob:'],
    'worker-src': [...OWN, 'blob:'],
    'frame-ancestors': OWN,
    'object-src': ["'none'"],
  });
}
