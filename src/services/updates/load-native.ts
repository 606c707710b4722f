// The one door to `native/`, so that a browser and the desktop never load what is behind it.
import { attempt } from '#lib/attempt.ts';
import { getNativePlatform } from '#platform/native.ts';

export const loadNativeUpdates = () => import('./native/index.ts');

type NativeUpdates = Awaited<ReturnType<typeof loadNativeUpdates>>;

/** On a phone, runs `start` once the code is there. Returns the function that ends what it started. */
export function followNativeUpdates(start: (updates: NativeUpdates) => () => void): () => void {
  let stop: (() => void) | undefined;
  let isStopped = false;
  if (getNativePlatform()) {
    void attempt('[NativeUpdate] Could not start:', async () => {
      const updates = await loadNativeUpdates();
      if (!isStopped) stop = start(updates);
    });
  }
  return () => {
    isStopped = true;
    stop?.();
  };
}
