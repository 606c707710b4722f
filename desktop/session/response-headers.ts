/*
 * Rewrites the headers of HTTPS answers so that the page's origin may read them. Other addresses
 * get an empty object, which leaves their answers unchanged.
 */
import type { HeadersReceivedResponse, OnHeadersReceivedListenerDetails } from 'electron';

type Received = Pick<OnHeadersReceivedListenerDetails, 'url' | 'method' | 'statusCode' | 'responseHeaders'>;

/**
 * In lower case, as names are lowered before the lookup. Without removal, a server's differently
 * capitalised header would stand beside the one set below.
 */
const REPLACED = new Set([
  'access-control-allow-origin',
  'access-control-allow-credentials',
  'access-control-allow-headers',
  'access-control-allow-methods',
  'access-control-expose-headers',
  'cross-origin-resource-policy',
  'cross-origin-opener-policy',
]);

/**
 * Named one by one, because browsers don't take `*` as a wildcard for requests with credentials. A
 * new custom header must be added here.
 */
const REQUEST_HEADERS = [
  'Content-Type',
  'Authorization',
  'X-Requested-With',
  'Accept',
  'If-None-Match',
  'If-Modified-Since',
  'Cache-Control',
  'Pragma',
  'X-Store-Id',
  'X-Tenant-Id',
  'X-App-Version',
  'X-Device-Id',
  'X-Max-Store-Protocol-Version',
  'X-Stock-Authority-Capability',
  'Idempotency-Key',
];

/** The till is trusted like a native program: every HTTPS answer is made readable for its origin, and no other. */
export function rewriteResponse(received: Received, pageOrigin: string): HeadersReceivedResponse {
  if (!received.url.startsWith('https://')) return {};
  const kept = Object.entries(received.responseHeaders ?? {}).filter(([name]) => !REPLACED.has(name.toLowerCase()));
  // Browsers accept a preflight only with a success status, so a 404 or 405 to OPTIONS becomes
  // 204. Other methods keep their status.
  const isRefusedPreflight = received.method === 'OPTIONS' && received.statusCode >= 400;
  return {
    responseHeaders: {
      ...Object.fromEntries(kept),
      'Access-Control-Allow-Origin': [pageOrigin],
      'Access-Control-Allow-Credentials': ['true'],
      'Access-Control-Allow-Headers': [REQUEST_HEADERS.join(', ')],
      'Access-Control-Allow-Methods': ['GET, POST, PUT, DELETE, PATCH, OPTIONS'],
      'Access-Control-Expose-Headers': ['Retry-After, RateLimit-Reset, Content-Disposition'],
    },
    ...(isRefusedPreflight && { statusLine: 'HTTP/1.1 204 No Content' }),
  };
}
