import { createHooks } from '#lib/hooks.ts';
import type { Path } from '#platform/navigation.ts';

export const navigationHooks = createHooks({
  /** The stop hub, while a sales rep is visiting a named customer. */
  activeStopHref: (): Path | null => null,
});
