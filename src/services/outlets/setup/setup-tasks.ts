// What the owner of the open outlet has still to do.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { jobMayAutoFetchMerchantOrg } from '#services/auth/permissions/jobs.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { getBusinessKycSummary } from '#services/cloud/business/profile.ts';
import { loadWorkspaceJobRole } from '#services/navigation/workspace-mode.ts';
import type { SetupTask } from '#state/attention-store.ts';
import type { SelectedStore } from '#state/auth-store.ts';
import { storeNeedsBranding } from '../branding.ts';
import { hasHandedInAll } from '../verification/business-papers.ts';

/**
 * The priority does not sort anything here. listSetupTasks builds its array by hand in falling
 * order, 12 before 8, so a new task must be put in its right place there.
 */
type RankedTask = SetupTask & { id: string; priority: number };

const VERIFY: RankedTask = {
  id: 'business-kyc',
  label: 'Verify your business',
  description: 'Submit identity documents to unlock payouts and marketplace go-live',
  route: '/merchant/profile',
  priority: 12,
};

/**
 * Call it only when something is missing, or the description names nothing. With both images
 * missing it reads 'icon and banner' and counts 2; with an icon present it reads 'banner' and
 * counts 1.
 */
function brandingTask(store: SelectedStore): RankedTask {
  const parts = [!store.logo_url && 'icon', !store.banner_image_url && 'banner'].filter(Boolean);
  return {
    id: 'store-branding',
    label: 'Add store branding',
    description: `Upload your store ${parts.join(' and ')} with crop preview`,
    route: '/merchant/outlets',
    priority: 8,
    count: parts.length,
  };
}

/** Whether the business has handed in what its verification needs. Undefined when the cloud cannot be asked. */
export async function readVerification(store: SelectedStore, db?: LocalDb): Promise<boolean | undefined> {
  const businessId = await resolveMerchantId(store.id, db);
  // Undefined means unknown, which callers must keep apart from false, a known lack of papers.
  if (!businessId || !(await isOnline())) return undefined;
  const read = () => getBusinessKycSummary(businessId, { suppressPermissionDenied: true });
  // A failed request leaves the summary undefined, and the return below passes that on as unknown.
  const summary = await attempt('[SetupTasks] The verification status is unknown', read);
  // The kind of business comes from this device's own row, and counts as an individual when the
  // row or the field is absent.
  const entityType = (await getRow('merchants', businessId, db))?.entity_type ?? 'individual';
  return summary && hasHandedInAll({ entityType, kycStatus: summary.kyc_status, documents: summary.documents ?? [] });
}

/** The most pressing first. */
export async function listSetupTasks(
  store: SelectedStore | null,
  userId?: string,
  db?: LocalDb,
): Promise<RankedTask[]> {
  // The job is checked before anything else, so a member whose job does not allow it causes no
  // verification request.
  if (!store || !jobMayAutoFetchMerchantOrg(await loadWorkspaceJobRole({ storeId: store.id, userId }, db))) return [];
  // Compared with false on purpose: an unknown status must not tell an owner to verify a business
  // that may have done so already.
  return [
    ...((await readVerification(store, db)) === false ? [VERIFY] : []),
    ...(storeNeedsBranding(store) ? [brandingTask(store)] : []),
  ];
}
