import { asRecord, firstText } from '#lib/values.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { DEFAULT_PERMISSION_NOTICE, usePermissionDeniedStore } from '#state/permission-denied-store.ts';
import { describePermission, parsePermission } from './permission-wording.ts';
import type { PermissionKey } from './role-table.ts';

export interface PermissionNotice {
  title?: string | null;
  message?: string | null;
  permission?: PermissionKey | null;
  hint?: string | null;
}

const DEVICE_REASONS = ['device_unknown', 'device_pending', 'device_blocked', 'device_required'];

export function showPermissionDenied(notice: PermissionNotice = {}): void {
  const { show, hide } = usePermissionDeniedStore.getState();
  if (!useAuthStore.getState().isAuthenticated) {
    hide();
    return;
  }
  const { resource, action } = parsePermission(notice.permission);
  show({
    title: notice.title || DEFAULT_PERMISSION_NOTICE.title,
    message: notice.message || describePermission(resource, action),
    permission: notice.permission || null,
    hint: notice.hint || DEFAULT_PERMISSION_NOTICE.hint,
  });
}

/** A refusal that is about sync, the download or the device, and not about what the user may do. */
export function isInfrastructureForbidden(path: string, reply: unknown): boolean {
  const { reason, code, error, message } = asRecord(reply);
  return (
    /^\/?(sync|stores\/[^/?]+\/bootstrap)($|[/?])/.test(path) ||
    DEVICE_REASONS.includes(String(reason)) ||
    code === 'SALES_REPS_OUTLET_UNAVAILABLE' ||
    /no store associated/i.test(firstText(error, message) ?? '')
  );
}

function firstMeaningfulDenialText(...texts: unknown[]): string | null {
  return firstText(...texts.filter((text) => !/^\s*(forbidden|access denied|unauthorized)\s*$/i.test(String(text))));
}

export function rbacDeniedNotice(reply: unknown): PermissionNotice {
  const body = asRecord(reply);
  const message = firstMeaningfulDenialText(body.message, body.error);
  if (body.code !== 'merchant_kyc_required') return { permission: firstText(body.permission), message };
  return {
    permission: null,
    title: 'Verification required',
    message: message ?? 'Business identity verification must be approved before this action.',
    hint: 'This is business identity verification, not your job. The store owner finishes it in Settings. Paying out stays blocked until verification is approved.',
  };
}

export function showForbidden(path: string, reply: unknown): void {
  if (!isInfrastructureForbidden(path, reply)) showPermissionDenied(rbacDeniedNotice(reply));
}
