import { useEffect } from 'react';
import { dropUnusedQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRoute, useRouteParams } from '#features/shell/navigation.tsx';
import { attempt } from '#lib/attempt.ts';
import { getOdStaffSession } from '#services/auth/console-session.ts';
import {
  chooseActiveMerchantId,
  loadRememberedMerchant,
  persistActiveMerchantId,
  useRememberedMerchant,
} from '#services/merchant/active-merchant.ts';
import {
  merchantIdentityLabel,
  pickListedMerchantForIdentity,
  readLocalMerchantIdentity,
} from '#services/merchant/identity.ts';
import { myMerchantsQuery, userOutletsQuery } from '#services/merchant/queries.ts';
import { isInControlCentre } from '#services/navigation/paths.ts';
import { useAuthStore } from '#stores/auth-store.ts';

useRememberedMerchant.subscribe((now, before) => before.id && now.id !== before.id && dropUnusedQueries());

export const useIsInControlCentre = (): boolean => isInControlCentre(useRoute().pathname);

/**
 * The business that this screen works for. At a till and in the field it is the open outlet's. In the Control Centre it is
 * the route's `merchantId`, the chosen one while the user still belongs to it, the open outlet's, the first outlet's.
 * Null while `loading`: never a guess.
 */
export function useActiveMerchantId(explicit?: string | null): { merchantId: string | null; loading: boolean } {
  const asked = useRouteParams().merchantId;
  const inControlCentre = useIsInControlCentre();
  const chosen = useRememberedMerchant((state) => state.id);
  const open = useAuthStore((state) => state.selectedStore);
  const outlets = useCloudQuery(userOutletsQuery, {});
  const ofOpenOutlet = open?.merchant_id ?? outlets.data?.find(({ id }) => id === open?.id)?.merchantId;

  // Whoever works at an outlet works for its business, whatever was chosen elsewhere.
  const remembered = open && !inControlCentre ? (ofOpenOutlet ?? null) : chosen;
  const requested = explicit || asked || getOdStaffSession()?.merchantId;
  const needsNoList = Boolean(ofOpenOutlet) && (remembered ?? ofOpenOutlet) === ofOpenOutlet;
  const loading = !requested && (remembered === undefined || (outlets.loading && !needsNoList));
  const candidates = { remembered: remembered ?? null, ofSelectedStore: ofOpenOutlet, outlets: outlets.data ?? [] };
  const merchantId = requested || (loading ? null : chooseActiveMerchantId(candidates));

  useEffect(() => {
    if (asked && inControlCentre)
      void attempt('[ActiveMerchant] Failed to remember', () => persistActiveMerchantId(asked));
    else void loadRememberedMerchant();
  }, [asked, inControlCentre]);

  return { merchantId, loading };
}

/** The business's name: the device's at once, the cloud's when it has answered. */
export function useMerchantIdentity(merchantId: string | null): string | null {
  const local = useLocalQuery(['merchants'], async () => (merchantId ? readLocalMerchantIdentity(merchantId) : null), [
    merchantId,
  ]);
  const mine = useCloudQuery(myMerchantsQuery, merchantId ? {} : null);
  if (!merchantId) return null;
  const listed = pickListedMerchantForIdentity(merchantId, mine.data ?? []);
  return merchantIdentityLabel(listed ?? (local.error ? null : local.data));
}
