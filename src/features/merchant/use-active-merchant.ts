import { useEffect } from 'react';
import { dropUnusedQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useRouteParams } from '#features/shell/navigation.tsx';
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
import { useAuthStore } from '#stores/auth-store.ts';

useRememberedMerchant.subscribe((now, before) => before.id && now.id !== before.id && dropUnusedQueries());

/**
 * The business that the workspace works for: the argument, the route's `merchantId`, the remembered one while the
 * user still belongs to it, the open outlet's, the first outlet's. Null while `loading`: never a guess.
 */
export function useActiveMerchantId(explicit?: string | null): { merchantId: string | null; loading: boolean } {
  const params = useRouteParams();
  const remembered = useRememberedMerchant((state) => state.id);
  const ofSelectedStore = useAuthStore((state) => state.selectedStore?.merchant_id);
  const outlets = useCloudQuery(userOutletsQuery, {});

  const requested = explicit || params.merchantId || getOdStaffSession()?.merchantId;
  const needsNoList = Boolean(ofSelectedStore) && (remembered ?? ofSelectedStore) === ofSelectedStore;
  const loading = !requested && (remembered === undefined || (outlets.loading && !needsNoList));
  const candidates = { remembered: remembered ?? null, ofSelectedStore, outlets: outlets.data ?? [] };
  const merchantId = requested || (loading ? null : chooseActiveMerchantId(candidates));

  useEffect(() => {
    if (merchantId) void attempt('[ActiveMerchant] Failed to remember', () => persistActiveMerchantId(merchantId));
    else void loadRememberedMerchant();
  }, [merchantId]);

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
