/*
 * Builds the texts at a menu's foot from the user, the role and the workspace.
 */
import { personName } from '#lib/trade/people/person-name.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import type { AuthUser } from '#state/auth-store.ts';

type Text = string | null | undefined;

/**
 * `flatMap` flattens `[]` to nothing, so blank parts leave no stray separator: `[' Cashier ',
 * null]` gives `Cashier`.
 */
const joined = (parts: Text[], between: string) => parts.flatMap((part) => part?.trim() || []).join(between);

export function sideMenuFooterHint(jobTitle: Text, username: Text): string | null {
  const hint = joined([jobTitle, username], ' · ');
  return hint ? `• ${hint}` : null;
}

/** An owner goes by the workspace's name, everybody else by their own. */
export function sideMenuFooterLabel(workspaceName: string, user: AuthUser | null, membershipRole: Text) {
  // Without a role the name is the workspace's too, as for an owner.
  const role = membershipRole?.trim();
  const username = user?.username.trim() ?? '';
  return {
    name: (role && role !== 'owner' && personName(user)) || workspaceName.trim(),
    username,
    jobTitle: role ? jobLabel(role) : null,
  };
}
