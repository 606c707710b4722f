export interface Signal<T> {
  emit(value: T): void;
  /** Returns the function that ends the subscription. */
  subscribe(listener: (value: T) => void): () => void;
}

/** Tells listeners that something happened. One that throws or rejects is logged under `tag` and stops nobody else. */
export function createSignal<T = void>(tag: string): Signal<T> {
  const listeners = new Set<(value: T) => void>();
  const log = (error: unknown) => console.error(`${tag} Listener failed:`, error);
  return {
    emit(value) {
      for (const listener of [...listeners]) {
        try {
          const result: unknown = listener(value);
          if (result instanceof Promise) result.catch(log);
        } catch (error) {
          log(error);
        }
      }
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
