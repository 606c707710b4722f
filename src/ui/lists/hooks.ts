import { createHooks } from '#lib/hooks.ts';

/** The catalog's picture cache: it holds copies on the device, and fetches first what is on the screen. */
export const imageHooks = createHooks({
  getCachedImageUriSync: (_url: string): string | null => null,
  retainVisibleImageUrl: (_url: string): void => {},
  releaseVisibleImageUrl: (_url: string): void => {},
  keptPhotoUrl: async (_reference: string): Promise<string | null> => null,
});
