/*
 * Decides whether to tell a user that Sales Rep work is closed to them in the selected store. The
 * general notice comes from permissions and the outlet's state, and in one case its text is
 * replaced by one that names the user's other stores.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { isB2BStoreTargetEnabled } from '#lib/trade/people/store-targets.ts';
import { canEnterFieldWorkspace } from '#services/auth/permissions/field-grants.ts';
import { peekCachedUserStores } from '#services/auth/user-stores.ts';
import {
  type FieldWorkspaceNotice,
  otherTradeSalesRepStoreNames,
  resolveFieldWorkspaceNotice,
  salesRepShopOutletCopy,
} from '#services/field/outlet-notices.ts';
import { useSalesRepsOutletUnavailable } from '#services/field/outlet-refusal.ts';
import { useAuthStore } from '#state/auth-store.ts';

/** Why this user cannot work as a Sales Rep here; null when they can, or while it is not known. */
export function useFieldWorkspaceNotice(): FieldWorkspaceNotice | null {
  const store = useAuthStore((auth) => auth.selectedStore);
  const salesRepsUnavailable = useSalesRepsOutletUnavailable();
  const { can, loading, unresolved } = usePermission();
  // While permissions are loading or unresolved, entry counts as allowed, so that no refusal
  // appears before the answer is known.
  const notice = resolveFieldWorkspaceNotice({
    salesRepsUnavailable,
    canEnterFieldWorkspace: loading || unresolved || canEnterFieldWorkspace(can),
    outletName: store?.name,
  });
  // The replacement text is only for a store that refuses sales reps and is not a B2B target;
  // every other case keeps the notice as resolved, null included.
  if (!notice || !store || !salesRepsUnavailable || isB2BStoreTargetEnabled(store.target)) return notice;
  // The store list is read from the cache without loading it; with nothing cached the text is
  // built from an empty list.
  const others = otherTradeSalesRepStoreNames(peekCachedUserStores() ?? [], {
    id: store.id,
    merchantId: store.merchant_id,
  });
  return { ...notice, copy: salesRepShopOutletCopy(store.name, others) };
}
