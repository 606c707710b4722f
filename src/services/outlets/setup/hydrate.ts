// A sync refreshes the database, but not the member and the outlet that the session holds.
import { attempt } from '#lib/attempt.ts';
import { refreshProfileFromServer } from '#services/auth/account/profile.ts';
import { activeStoreId, setSelectedStore, setUser, useAuthStore } from '#state/auth-store.ts';
import { getStore } from '../directory.ts';

const PROFILE_FIELDS = ['id', 'username', 'first_name', 'last_name', 'phone', 'email', 'role'] as const;

async function hydrateProfile(): Promise<void> {
  const profile = await refreshProfileFromServer();
  const { user } = useAuthStore.getState();
  if (!profile || !user) return;
  const merged = { ...user, ...profile };
  if (PROFILE_FIELDS.some((field) => merged[field] !== user[field])) setUser(merged);
}

async function hydrateStore(storeId: string): Promise<void> {
  const store = await getStore(storeId, { skipSessionInvalidation: true });
  // A late answer must not bring back an outlet that the member has left.
  if (activeStoreId() === storeId) setSelectedStore({ ...useAuthStore.getState().selectedStore, ...store });
}

/** Never throws. */
export async function hydrateOwnerSetupFromServer(storeId: string): Promise<void> {
  await Promise.all([
    attempt('[OwnerPostEntry] Profile hydrate skipped (offline or failed)', hydrateProfile),
    attempt('[OwnerPostEntry] Store hydrate skipped (offline or failed)', () => hydrateStore(storeId)),
  ]);
}
