// What the cloud refuses somebody. The sign-in needs no more than this: the words for it come with the first refusal.
import { attempt } from '#lib/attempt.ts';
import { createSignal } from '#lib/signal.ts';
import { asRecord } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { hidePermissionDenied } from '#state/permission-denied-store.ts';

/** The membership itself is gone, which has a message of its own. */
const MEMBERSHIP_REASONS = ['suspended', 'revoked', 'removed', 'not_member', 'inactive_status'];

export function membershipRefusalReason(error: unknown): string | null {
  if (!(error instanceof ApiError) || error.statusCode !== 403) return null;
  return MEMBERSHIP_REASONS.find((reason) => reason === error.reason) ?? null;
}

/** Some request was refused for a membership, which need not be the one at the open outlet. */
export const membershipDoubted = createSignal<void>('[permissionNotice]');

/** Some request was refused because its business has blocked this device. It need not be that of the open outlet. */
export const deviceDoubted = createSignal<void>('[permissionNotice]');

/** For the API client, on every 403 that its caller did not ask to keep quiet. */
export async function noticeForbidden(path: string, reply: unknown): Promise<void> {
  const reason = String(asRecord(reply).reason);
  if (reason === 'device_blocked') deviceDoubted.emit();
  else if (MEMBERSHIP_REASONS.includes(reason)) membershipDoubted.emit();
  else if (!useAuthStore.getState().isAuthenticated) hidePermissionDenied();
  else {
    await attempt('[permissionNotice] A refusal was not shown', async () =>
      (await import('./permission-notice.ts')).showForbidden(path, reply),
    );
  }
}
