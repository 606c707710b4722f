// What this device holds of an outlet, and when that alone may open it.
import { unbrickLocalSqlite, withUnbrickRetry } from '#db/unbrick.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { getLocalStoreStatus, type LocalStoreStatus } from '#services/sync/download/store/local-status.ts';
import type { AuthMode } from '#state/auth-store.ts';

/**
 * Limits the first read only; past it, the connection is taken to hang.
 */
const STATUS_LIMIT_MS = 2500;

/** A storage connection that hangs is reset once, so that it can't freeze the entry. */
export async function readLocalStatus(storeId: string): Promise<LocalStoreStatus> {
  // A function rather than a promise, so that the read after the reset starts afresh. throwOnBusy
  // turns a busy database into an error that withUnbrickRetry can act on.
  const read = () =>
    withUnbrickRetry(`outlet-status:${storeId}`, () => getLocalStoreStatus(storeId, { throwOnBusy: true }));
  const status =
    (await withTimeoutOr(read(), STATUS_LIMIT_MS, null)) ??
    (await attempt('[outlet-entry] The saved copy could not be read after a reset', async () => {
      await unbrickLocalSqlite(`outlet-entry-hung:${storeId}`);
      return read();
    }));
  // If the second read fails too, the outlet counts as not saved here.
  return status ?? { available: false, metadata: null };
}

interface CachedOpenFacts {
  authMode: AuthMode | null;
  isAuthenticated: boolean;
  hasStoreRow: boolean;
  hasBootstrapMetadata: boolean;
  forceDownload?: boolean;
  serverSessionUsable?: boolean;
}

export function canOpenCachedOutletWithoutServerSession(facts: CachedOpenFacts): boolean {
  const { authMode, serverSessionUsable = true } = facts;
  // Online, only a session known to be unusable counts; left out, it is taken as usable. Offline
  // and reauth_required always count, and null, with nobody signed in, never does.
  const withoutServer = authMode === 'online' ? !serverSessionUsable : authMode !== null;
  return (
    withoutServer && facts.isAuthenticated && facts.hasStoreRow && facts.hasBootstrapMetadata && !facts.forceDownload
  );
}
