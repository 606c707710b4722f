import type { JsonRecord } from '#lib/values.ts';
import type { RealtimeEvent } from './events.ts';

type RealtimeListener = (payload: JsonRecord) => unknown;

/** Hands the cloud's events to the rest of the app. A listener that fails stops no other. */
export class RealtimeEventEmitter {
  #listeners = new Map<RealtimeEvent, Set<RealtimeListener>>();

  on(event: RealtimeEvent, listener: RealtimeListener): this {
    this.#listeners.set(event, (this.#listeners.get(event) ?? new Set<RealtimeListener>()).add(listener));
    return this;
  }

  off(event: RealtimeEvent, listener: RealtimeListener): this {
    this.#listeners.get(event)?.delete(listener);
    return this;
  }

  /** Returns whether anybody listened. */
  emit(event: RealtimeEvent, payload: JsonRecord = {}): boolean {
    const listeners = [...(this.#listeners.get(event) ?? [])];
    const tell = async (listener: RealtimeListener) => listener(payload);
    for (const listener of listeners) {
      tell(listener).catch((error) => console.error(`[Socket] A listener of ${event} failed:`, error));
    }
    return listeners.length > 0;
  }
}
