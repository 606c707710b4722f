/*
 * Picks the first page of an outlet: the register for those who may sell at the till, the till
 * home for the others and for field work. The job and the cached permissions are gathered first,
 * then the mode is settled and written to the workspace mode store, and only then is the page
 * chosen. Asking for a landing therefore also changes the stored mode.
 */
import { withUnbrickRetry } from '#db/unbrick.ts';
import type { Path } from '#platform/navigation.ts';
import { canEnterFieldWorkspaceFromPermissions } from '#services/auth/permissions/field-grants.ts';
import { loadCachedPermissions } from '#services/auth/permissions/grants.ts';
import { roleCan } from '#services/auth/permissions/role-table.ts';
import { roleForCapabilityFallback } from '#services/auth/permissions/roles.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useWorkspaceModeStore, type WorkspaceMode } from '#state/workspace-mode-store.ts';
import { REGISTER_HREF, TILL_HOME_HREF } from './paths.ts';
import { loadWorkspaceJobRole, resolveOutletWorkspaceMode } from './workspace-mode.ts';

export interface LandingOptions {
  /** By default the signed-in member. */
  userId?: string | null;
  /** The job at this outlet, where the caller knows it. */
  memberRole?: string | null;
  workspaceMode?: WorkspaceMode | null;
}

/** Decides between the till and the field, and keeps that for this member and outlet. */
export async function chooseWorkspace(storeId: string, asked: LandingOptions) {
  const userId = asked.userId ?? useAuthStore.getState().user?.id;
  const memberRole = await withUnbrickRetry(`outlet-job:${storeId}`, () =>
    loadWorkspaceJobRole({ storeId, userId, memberRole: asked.memberRole }),
  );
  // Null means that the permissions are unknown, and `&&` below passes it on as null. Only a real
  // false bars the field.
  const grants = userId ? loadCachedPermissions(storeId, userId) : null;
  const workspaceMode = resolveOutletWorkspaceMode({
    memberRole,
    workspaceMode: asked.workspaceMode,
    canEnterFieldWorkspace: grants && canEnterFieldWorkspaceFromPermissions(grants.permissions),
  });
  const { enterField, leaveField } = useWorkspaceModeStore.getState();
  // One of the two is called on every landing, so the choice for the till is recorded as well.
  (workspaceMode === 'field' ? enterField : leaveField)(userId, storeId);
  return { memberRole, workspaceMode };
}

export async function resolveWorkspaceLanding(storeId: string, options: LandingOptions = {}): Promise<Path> {
  const { memberRole, workspaceMode } = await chooseWorkspace(storeId, options);
  // An unknown job counts as one that sells, so without a role the till mode opens the register.
  const sells = !memberRole || roleCan(roleForCapabilityFallback(memberRole), 'sales', 'create');
  return workspaceMode === 'field' || !sells ? TILL_HOME_HREF : REGISTER_HREF;
}
