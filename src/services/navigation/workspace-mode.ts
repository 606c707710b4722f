/*
 * Works out whether a member works at the till or in the field. A job is taken from the caller or
 * else looked up, and the mode follows from it unless the permissions rule out the field.
 */
import type { LocalDb } from '#db/types.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import type { WorkspaceMode } from '#state/workspace-mode-store.ts';

type Text = string | null | undefined;

interface ModeInput {
  memberRole?: Text;
  workspaceMode?: WorkspaceMode | null;
  /** Left out while the permissions are unknown. */
  canEnterFieldWorkspace?: boolean | null;
}

export const workspaceModeForMemberRole = (role: Text): WorkspaceMode => (role === 'agent' ? 'field' : 'till');

export async function loadWorkspaceJobRole(input: { memberRole?: Text; storeId: Text; userId: Text }, db?: LocalDb) {
  const { memberRole, storeId, userId } = input;
  // A given role saves the lookup, but one of blanks only does not count.
  return memberRole?.trim() || (storeId && userId ? await getStoreMembershipRole(storeId, userId, db) : null);
}

/** The job decides. The mode asked for counts only where no job is known. */
export function resolveOutletWorkspaceMode(input: ModeInput): WorkspaceMode {
  // Comes before the job, so an agent without the permission gets the till. Null and undefined
  // pass.
  if (input.canEnterFieldWorkspace === false) return 'till';
  return input.memberRole ? workspaceModeForMemberRole(input.memberRole) : (input.workspaceMode ?? 'till');
}

/**
 * No requested mode is passed on, so an unknown job means `leave-field`.
 */
export const tabsWorkspaceRestoreAction = ({ memberRole, canEnterFieldWorkspace }: ModeInput) =>
  resolveOutletWorkspaceMode({ memberRole, canEnterFieldWorkspace }) === 'field' ? 'enter-field' : 'leave-field';
