import { createSignal } from '#lib/signal.ts';
import { isWebBrowser } from '../runtime.ts';
import { contendForLock } from './contend.ts';

export type InstanceStatus = 'checking' | 'primary' | 'secondary';

/** Held by the one tab that syncs. */
const PRIMARY_LOCK = 'vuno-pos-primary-instance';
/** Only visible tabs ask for this one. */
const VISIBLE_LOCK = 'vuno-pos-visible-instance';

/**
 * Elects the one tab that syncs. Every tab queues for the primary lock, so the browser hands it on the moment its
 * holder ends. A hidden tab pauses its sync and may be frozen, so the first of the visible tabs takes the lock away
 * without asking.
 */
class SingleInstanceManager {
  #status: InstanceStatus = 'checking';
  #changes = createSignal<InstanceStatus>('[SingleInstance]');
  #election?: Promise<void>;
  #primaryClaim?: AbortController;
  #visibleClaim?: AbortController;

  getStatus = (): InstanceStatus => this.#status;

  isPrimary = (): boolean => this.#status === 'primary';

  /** Tells every change of status; returns the function that ends the subscription. */
  subscribe = this.#changes.subscribe;

  async initialize(): Promise<InstanceStatus> {
    this.#election ??= this.#elect();
    await this.#election;
    return this.#status;
  }

  async #elect(): Promise<void> {
    if (!isWebBrowser()) return this.#become('primary');
    if (!navigator.locks) {
      console.warn('[SingleInstance] Web Locks API not supported');
      return this.#become('primary');
    }
    document.addEventListener('visibilitychange', () => void this.#followVisibility());
    await this.#followVisibility();
    if (this.#status === 'checking') await this.#claimPrimary(this.#primaryClaim !== undefined);
  }

  async #followVisibility(): Promise<void> {
    this.#visibleClaim?.abort();
    if (document.visibilityState === 'hidden') return;
    this.#visibleClaim = new AbortController();
    await contendForLock(VISIBLE_LOCK, {
      signal: this.#visibleClaim.signal,
      onChange: (held) => held && this.#claimPrimary(true),
    });
  }

  #claimPrimary(steal: boolean): Promise<unknown> {
    this.#primaryClaim?.abort();
    this.#primaryClaim = new AbortController();
    return contendForLock(PRIMARY_LOCK, {
      steal,
      signal: this.#primaryClaim.signal,
      onChange: (held) => this.#become(held ? 'primary' : 'secondary'),
    });
  }

  #become(status: InstanceStatus): void {
    if (status === this.#status) return;
    this.#status = status;
    this.#changes.emit(status);
  }
}

const manager = new SingleInstanceManager();

export const getSingleInstanceManager = (): SingleInstanceManager => manager;

/** The desktop app has one window and is primary at once. */
export const initializeSingleInstance = (): Promise<InstanceStatus> => manager.initialize();

/** Every tab holds the primary lock or queues for it; one that is just starting has asked only for the other. */
export async function isOpenInOtherTabs(): Promise<boolean> {
  if (!isWebBrowser() || !navigator.locks) return false;
  const { held = [], pending = [] } = await navigator.locks.query();
  const claims = [...held, ...pending].filter(({ name }) => name === PRIMARY_LOCK || name === VISIBLE_LOCK);
  return new Set(claims.map(({ clientId }) => clientId)).size > 1;
}
