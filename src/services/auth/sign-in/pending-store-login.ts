import { isRecord } from '#lib/values.ts';
import { scrubSensitiveSearch } from './sensitive-keys.ts';

/** Credentials on their way to the outlet choice. In memory only: never in the address, never stored. */
export interface PendingStoreLogin {
  phone: string;
  passcode: string;
  /** They were checked offline, so the outlet choice must finish offline too. */
  offline: boolean;
  /** JSON text of the outlets to choose from. */
  choices?: string;
}

type Given = { [Field in keyof PendingStoreLogin]?: unknown };
/** Where public/scrub-address.js leaves what it took out of the start address. */
const page = globalThis as { __pendingStoreLogin?: unknown };

let held: PendingStoreLogin | null = null;

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function normalized(given: Given): PendingStoreLogin {
  const choices = textOf(given.choices);
  return {
    phone: textOf(given.phone),
    passcode: textOf(given.passcode),
    offline: Boolean(given.offline),
    ...(choices && { choices }),
  };
}

/** Never overwrites values that are already pending. */
export function mergePendingStoreLogin(given: Given): void {
  const merged = normalized({
    phone: held?.phone || given.phone,
    passcode: held?.passcode || given.passcode,
    choices: held?.choices || given.choices,
    offline: (held ?? given).offline,
  });
  const isNews = (['phone', 'passcode', 'choices'] as const).some((field) => merged[field] && !held?.[field]);
  if (isNews) held = merged;
}

function takePageGlobal(): unknown {
  const left = page.__pendingStoreLogin;
  if (!Reflect.deleteProperty(page, '__pendingStoreLogin')) Reflect.set(page, '__pendingStoreLogin', undefined);
  return left;
}

function adoptPendingStoreLoginGlobal(): void {
  const left = takePageGlobal();
  if (isRecord(left)) mergePendingStoreLogin(left);
}

export function rememberPendingStoreLogin(login: Partial<PendingStoreLogin>): void {
  held = normalized(login);
}

export function readPendingStoreLogin(): PendingStoreLogin | null {
  adoptPendingStoreLoginGlobal();
  return held;
}

export function clearPendingStoreLogin(): void {
  held = null;
  takePageGlobal();
}

/** Returns true when sensitive values were removed from the address. */
export function scrubPinFromBrowserLocation(): boolean {
  if (typeof window === 'undefined' || !window.history?.replaceState) return false;
  const { location, history } = window;
  const { search, ...values } = scrubSensitiveSearch(location.search);
  if (search === location.search) return false;
  mergePendingStoreLogin({ ...values, offline: new URLSearchParams(location.search).get('offline') === '1' });
  history.replaceState(history.state, '', location.pathname + search + location.hash);
  return true;
}
