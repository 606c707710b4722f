import { useEffect } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { dropUnusedQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRoute, useRouteParams } from '#features/shell/navigation.tsx';
import { attempt } from '#lib/attempt.ts';
import { getOdStaffSession } from '#services/auth/console-session.ts';
import {
  chooseActiveMerchantId,
  loadRememberedMerchant,
  persistActiveMerchantId,
  settleOnMerchant,
  useRememberedMerchant,
} from '#services/merchant/active-merchant.ts';
import {
  merchantIdentityLabel,
  pickListedMerchantForIdentity,
  readLocalMerchantIdentity,
} from '#services/merchant/identity.ts';
import { myMerchantsQuery, userOutletsQuery } from '#services/merchant/queries.ts';
import { isInControlCentre, isMerchantHomeRole } from '#services/navigation/paths.ts';
import { useAuthStore } from '#state/auth-store.ts';

useRememberedMerchant.subscribe((now, before) => before.id && now.id !== before.id && dropUnusedQueries());

export const useIsInControlCentre = (): boolean => isInControlCentre(useRoute().pathname);

/**
 * The business that this screen works for. At a till and in the field it is the open outlet's. In the Control Centre it is
 * the route's `merchantId`, else this window's, as `chooseActiveMerchantId` finds it. Null while `loading`: never a guess.
 */
export function useActiveMerchantId(explicit?: string | null): { merchantId: string | null; loading: boolean } {
  const asked = useRouteParams().merchantId;
  const inControlCentre = useIsInControlCentre();
  const { id: remembered, hold } = useRememberedMerchant();
  const open = useAuthStore((state) => state.selectedStore);
  const { role } = usePermission(open?.id);
  const outlets = useCloudQuery(userOutletsQuery, {});
  const ofSelectedStore = open?.merchant_id ?? outlets.data?.find(({ id }) => id === open?.id)?.merchantId;

  // Whoever works at an outlet works for its business, whatever was chosen elsewhere.
  const atOutlet = open && !inControlCentre ? ofSelectedStore : null;
  const requested = explicit || asked || getOdStaffSession()?.merchantId || atOutlet;
  const needsNoList =
    Boolean(ofSelectedStore) &&
    (remembered ?? ofSelectedStore) === ofSelectedStore &&
    (hold !== null || isMerchantHomeRole(role));
  const loading = !requested && (remembered === undefined || (outlets.loading && !needsNoList));
  const candidates = { remembered: remembered ?? null, hold, ofSelectedStore, outlets: outlets.data ?? [] };
  const merchantId = requested || (loading ? null : chooseActiveMerchantId(candidates));

  useEffect(() => {
    if (asked && inControlCentre)
      void attempt('[ActiveMerchant] Failed to remember', () => persistActiveMerchantId(asked));
    else void loadRememberedMerchant();
  }, [asked, inControlCentre]);

  const found = inControlCentre && !requested && outlets.data ? merchantId : null;
  useEffect(() => {
    if (found) settleOnMerchant(found);
  }, [found]);

  return { merchantId, loading };
}

/** The business's name: the device's at once, the cloud's when it has answered. */
export function useMerchantIdentity(merchantId: string | null): string | null {
  const local = useLocalQuery(
    async (db) => (merchantId ? readLocalMerchantIdentity(merchantId, db) : null),
    [merchantId],
  );
  const mine = useCloudQuery(myMerchantsQuery, merchantId ? {} : null);
  if (!merchantId) return null;
  const listed = pickListedMerchantForIdentity(merchantId, mine.data ?? []);
  return merchantIdentityLabel(listed ?? (local.error ? null : local.data));
}
