import { useAuthStore } from '#state/auth-store.ts';

/** Who works, and where, as the services of day and visit want it. They load the outlet's time zone themselves. */
export function currentFieldActor() {
  const { user, selectedStore } = useAuthStore.getState();
  if (!user || !selectedStore) return null;
  return { storeId: selectedStore.id, agentUserId: user.id, merchantId: selectedStore.merchant_id ?? null };
}

export type FieldActor = NonNullable<ReturnType<typeof currentFieldActor>>;

export const useFieldIds = () => ({
  storeId: useAuthStore((auth) => auth.selectedStore?.id ?? ''),
  userId: useAuthStore((auth) => auth.user?.id ?? ''),
});
