import { UserError } from '#lib/user-error.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { activeStoreId } from '#state/auth-store.ts';

export class StoreContextError extends UserError {
  override name = 'StoreContextError';
  constructor(message = 'No store selected. Please select a store first.') {
    super(message);
  }
}

/** The outlet in view, else the one that this user last worked in. */
export const getStoreId = async (): Promise<string | null> => activeStoreId() ?? secureStorage.getCurrentStoreId();

export async function requireStoreId(): Promise<string> {
  const storeId = await getStoreId();
  if (!storeId) throw new StoreContextError();
  return storeId;
}
