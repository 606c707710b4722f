// What an outlet still lacks of the set-up that this version needs.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { isAmbiguousStoreAudience } from '#lib/trade/people/store-targets.ts';
import { firstText } from '#lib/values.ts';
import { isBareTeamMemberRole } from '#services/auth/permissions/jobs.ts';
import { getStoreMembershipRole } from '#services/auth/permissions/membership-role.ts';
import { type AuthUser, type SelectedStore, useAuthStore } from '#state/auth-store.ts';
import { ownerWizardService } from './owner-wizard.ts';

const ITEM_NAMES = [
  ['missingPlatformCategory', 'store channel'],
  ['missingStorePhone', 'store contact phone'],
  ['missingOwnerLastName', 'owner profile'],
  ['missingStoreAudience', 'store audience (shoppers or companies)'],
] as const;

type Missing = Record<(typeof ITEM_NAMES)[number][0], boolean>;

export interface StoreMigrationStatus extends Missing {
  needsMigration: boolean;
  isOwner: boolean;
}

export const missingSetupItems = (missing: Missing): string[] =>
  ITEM_NAMES.filter(([flag]) => missing[flag]).map(([, name]) => name);

export const resolvePlatformChannelId = (store?: Record<string, unknown> | null): string | null =>
  firstText(
    store?.platform_channel_id,
    store?.platformChannelId,
    store?.platform_category_id,
    store?.platformCategoryId,
  );

/** An outlet sells to shoppers or to companies, never to both. */
export const needsStoreAudienceMigration = (target: unknown): boolean => isAmbiguousStoreAudience(target);

export async function getStoreMigrationStatus(
  storeId: string,
  userId: string | null | undefined,
  user?: AuthUser | null,
  store?: SelectedStore | null,
  db?: LocalDb,
): Promise<StoreMigrationStatus> {
  const role = await getStoreMembershipRole(storeId, userId, db);
  const isOwner = role === 'owner';
  // Without a job they are told nothing of the set-up, and have no till to wait for.
  const isTold = !isBareTeamMemberRole(role);
  const missing = {
    missingPlatformCategory: isTold && !resolvePlatformChannelId(store),
    missingStorePhone: isTold && !firstText((await getRow('stores', storeId, db))?.phone, store?.phone),
    missingOwnerLastName: isOwner && !firstText(user?.last_name),
    missingStoreAudience: isTold && needsStoreAudienceMigration(store?.target),
  };
  return { ...missing, isOwner, needsMigration: missingSetupItems(missing).length > 0 };
}

/** For the signed-in member and the selected store. */
export function getHeldMigrationStatus(storeId: string, db?: LocalDb): Promise<StoreMigrationStatus> {
  const { user, selectedStore } = useAuthStore.getState();
  return getStoreMigrationStatus(storeId, user?.id, user, selectedStore, db);
}

/** The outlet's status, and notes with it that its owner has finished the set-up. */
export async function syncOwnerWizardCompletion(storeId: string): Promise<StoreMigrationStatus> {
  const status = await getHeldMigrationStatus(storeId);
  if (status.isOwner && !status.needsMigration && !(await ownerWizardService.isComplete(storeId)))
    await ownerWizardService.markComplete(storeId);
  return status;
}
