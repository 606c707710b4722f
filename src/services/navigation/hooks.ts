import { createHooks } from '#lib/hooks.ts';
import { type Path, router } from '#platform/navigation.ts';
import { isFieldWorkspace, type WorkspaceMode } from '#stores/workspace-mode-store.ts';
import { OUTLET_PICKER_HREF, REGISTER_HREF, TILL_HOME_HREF } from './paths.ts';

interface OutletToEnter {
  storeId: string;
  storeName: string;
  userId: string;
  memberRole: string;
  workspaceMode: WorkspaceMode;
  onProgress(progress: { message: string }): void;
}

export const navigationHooks = createHooks({
  enterOutletAndNavigate: async (_outlet: OutletToEnter): Promise<void> => router.replace(OUTLET_PICKER_HREF),
  /** Where the signed-in member starts at this outlet. */
  resolveWorkspaceLanding: async (_storeId: string): Promise<Path> =>
    isFieldWorkspace() ? TILL_HOME_HREF : REGISTER_HREF,
  /** The stop hub, while a sales rep is visiting a named customer. */
  activeStopHref: (): Path | null => null,
});
