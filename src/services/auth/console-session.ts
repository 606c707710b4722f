// The platform's back-office console shows a merchant's workspace in a frame and hands the page a ready session.
// It lives in memory only.
import { createSignal } from '#lib/signal.ts';
import { firstText, isRecord } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';

export const OD_MERCHANT_DESK_MESSAGE = 'tavo-od-merchant-desk';

const MIN_TOKEN_LENGTH = 20;
const READ_ONLY_ACTIONS = ['read', 'export', 'view', 'view_sales', 'view_inventory', 'view_financial', 'view_staff'];

export interface OdStaffSession {
  token: string;
  merchantId: string;
  canWrite: boolean;
  owner: { id: string; username: string | null; phone: string | null; email: string | null; role: string };
}

let session: OdStaffSession | null = null;
const changes = createSignal('[OdStaffSession]');

export const getOdStaffSession = (): OdStaffSession | null => session;
export const getOdStaffToken = (): string | null => session?.token ?? null;
export const isOdStaffSessionActive = (): boolean => session !== null;
export const odStaffAllowsAction = (canWrite: boolean, action: string): boolean =>
  canWrite || READ_ONLY_ACTIONS.includes(action);

export function subscribeOdStaffSession(listener: () => void): () => void {
  if (session) listener();
  return changes.subscribe(listener);
}

/** Only in a frame: typed into a till's address bar, the parameter must switch nothing off. */
export function isOdStaffEmbedRequest(): boolean {
  if (!globalThis.window || window.parent === window) return false;
  return session !== null || new URLSearchParams(window.location.search).get('odStaff') === '1';
}

const parseUrl = (text: string | null): URL | null => (text && URL.canParse(text) ? new URL(text) : null);

/** Anybody can write an address, so the origin it names counts only when the deployment lists it. */
export function readOdStaffAllowedOrigin(query: string): string | null {
  const url = parseUrl(new URLSearchParams(query).get('odOrigin'));
  return url && /^https?:$/.test(url.protocol) && BUILD_SETTINGS.consoleOrigins.includes(url.origin)
    ? url.origin
    : null;
}

export function isTrustedOdStaffOrigin(origin: string, allowedOrigin: string | null): boolean {
  const url = parseUrl(origin);
  if (!url) return false;
  if (import.meta.env?.DEV && ['localhost', '127.0.0.1'].includes(url.hostname)) return true;
  return origin === allowedOrigin;
}

function sessionFromMessage(data: unknown): OdStaffSession | null {
  if (!isRecord(data) || data.type !== OD_MERCHANT_DESK_MESSAGE) return null;
  const { token, merchantId, owner } = data;
  if (typeof token !== 'string' || token.length < MIN_TOKEN_LENGTH) return null;
  if (typeof merchantId !== 'string' || !merchantId || !isRecord(owner) || typeof owner.id !== 'string') return null;
  return {
    token,
    merchantId,
    canWrite: data.canWrite === true,
    owner: {
      id: owner.id,
      username: firstText(owner.username),
      phone: firstText(owner.phone),
      email: firstText(owner.email),
      role: firstText(owner.role) ?? 'owner',
    },
  };
}

/** The session held after the message; null when the message was refused. */
export function applyOdStaffMessage(
  data: unknown,
  origin: string,
  allowedOrigin: string | null,
): OdStaffSession | null {
  const offered = isTrustedOdStaffOrigin(origin, allowedOrigin) ? sessionFromMessage(data) : null;
  if (!offered) return null;
  if (offered.token !== session?.token || offered.merchantId !== session.merchantId) {
    session = offered;
    changes.emit();
  }
  return session;
}

function receive({ source, data, origin }: MessageEvent): void {
  if (window.parent === window || source !== window.parent) return;
  applyOdStaffMessage(data, origin, readOdStaffAllowedOrigin(window.location.search));
}

export function installOdStaffSessionListener(): void {
  // Adding the same listener again changes nothing.
  if (isOdStaffEmbedRequest()) window.addEventListener('message', receive);
}
