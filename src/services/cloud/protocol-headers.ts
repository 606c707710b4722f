/** The highest store protocol that this build understands. */
export const CURRENT_MAX_STORE_PROTOCOL_VERSION = 1;
const STORE_PROTOCOL_HEADER = 'X-Max-Store-Protocol-Version';
export const STOCK_AUTHORITY_CAPABILITY = 'balances_v1';

/**
 * The two protocol headers are spread last, so they replace a caller's header of the same
 * spelling. Without `headers` the result holds just these two.
 */
export const buildStoreProtocolHeaders = (headers?: Record<string, string>): Record<string, string> => ({
  ...headers,
  [STORE_PROTOCOL_HEADER]: String(CURRENT_MAX_STORE_PROTOCOL_VERSION),
  'X-Stock-Authority-Capability': STOCK_AUTHORITY_CAPABILITY,
});
