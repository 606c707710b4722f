import { MINUTE_MS } from '#lib/time.ts';
import { firstNumber, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { cloudNowMs } from '#services/cloud/clock.ts';

/** A token this close to its end could run out on its way to the server. */
const EXPIRY_MARGIN_MS = MINUTE_MS;

export type Token = string | null | undefined;

/** Decodes the token without verifying its signature, which only the server can do. */
export function decodeSessionToken(token: Token): JsonRecord {
  const encoded = token?.split('.')[1];
  if (!encoded) return {};
  try {
    const bytes = Uint8Array.from(atob(encoded.replaceAll('-', '+').replaceAll('_', '/')), (c) => c.charCodeAt(0));
    const payload: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isRecord(payload) ? payload : {};
  } catch {
    console.warn('[SessionToken] Failed to decode token payload');
    return {};
  }
}

export function getSessionTokenExpiryMs(token: Token): number | null {
  const seconds = firstNumber(decodeSessionToken(token).exp);
  return seconds !== null && seconds > 0 ? seconds * 1000 : null;
}

export function isSessionTokenExpired(token: Token): boolean {
  const expiry = getSessionTokenExpiryMs(token);
  return expiry === null || expiry <= cloudNowMs() + EXPIRY_MARGIN_MS;
}

/** The user's job at the outlet that the token is bound to. */
export function getSessionTokenRole(token: Token): string | null {
  const { ctx } = decodeSessionToken(token);
  return isRecord(ctx) ? firstText(ctx.role) : null;
}
