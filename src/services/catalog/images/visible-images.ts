// Which pictures are on the screen now.
import { firstText } from '#lib/values.ts';
import { isHttpUrl } from '#platform/images/image-paths.ts';

type Url = string | null | undefined;

/**
 * Counted per address: a picture shown in two places stays listed until both release it.
 */
const uses = new Map<string, number>();

function count(url: Url, change: number): void {
  const key = firstText(url);
  if (!key || !isHttpUrl(key)) return;
  const total = (uses.get(key) ?? 0) + change;
  // A release without a retain deletes instead of storing -1, so the next retain still counts as
  // 1.
  if (total > 0) uses.set(key, total);
  else uses.delete(key);
}

export const retainVisibleImageUrl = (url: Url): void => count(url, 1);

export const releaseVisibleImageUrl = (url: Url): void => count(url, -1);

export const listVisibleImageUrls = (): string[] => [...uses.keys()];
