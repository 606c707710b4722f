import { createHooks } from '#lib/hooks.ts';
import { isFieldWorkspace } from '#stores/workspace-mode-store.ts';
import { REGISTER_HREF, TILL_HOME_HREF } from './paths.ts';

export const navigationHooks = createHooks({
  /** Where the signed-in member starts at this outlet. */
  resolveWorkspaceLanding: async (_storeId: string): Promise<string> =>
    isFieldWorkspace() ? TILL_HOME_HREF : REGISTER_HREF,
  /** The stop hub, while a sales rep is visiting a named customer. */
  activeStopHref: (): string | null => null,
});
