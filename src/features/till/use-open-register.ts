import { usePermission } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { isFieldWorkspace, useWorkspaceModeStore } from '#state/workspace-mode-store.ts';
import { REGISTER_ROUTE } from './layout.ts';

/** What to do where sales would stand and none do. Sales Reps sell on their visits instead. */
export function useOpenRegister() {
  const { can } = usePermission();
  const inField = useWorkspaceModeStore(isFieldWorkspace);
  if (inField || !mayOpen('/store', can)) return null;
  return { actionLabel: 'Start selling', onAction: () => router.push(REGISTER_ROUTE) };
}
