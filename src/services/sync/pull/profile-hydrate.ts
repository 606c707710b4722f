// Copies the business's customer profiles in the background, page by page, once for each outlet.
import { getAppState, setAppState } from '#db/app-state.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { singleFlight } from '#lib/async.ts';
import { HOUR_MS, nowIso, nowMs, parseTimeMs, toIso } from '#lib/time.ts';
import { asRecord, asRecords, firstText, isRecord, type JsonRecord } from '#lib/values.ts';
import { getOrCreateDeviceId } from '#platform/device-identity.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { applyChanges, openApplyContext } from '../apply/apply-change.ts';
import type { SyncChange } from '../apply/change.ts';
import { cursorKey, markCustomerProfilesComplete, markerKey } from './profile-marks.ts';
import { requestPull } from './pull-run.ts';

/**
 * Serves both as the wait that is set and as the longest wait isDue believes.
 */
const HYDRATE_RETRY_MS = 6 * HOUR_MS;
/**
 * A run that reaches this limit ends as 'continue': no wait is set, and the next one goes on from
 * the stored cursor.
 */
const MAX_PAGES_PER_RUN = 400;

const retryKey = (storeId: string) => `sync:customer_profiles_hydrate_retry_at:${storeId}`;

type PageOutcome = 'paused' | 'continue' | 'complete';

/**
 * Both parts are needed. Null makes copyNextPage ask without a starting place, and makes applyPage
 * pause.
 */
function parseProfileSnapshotCursor(value: unknown): { updated_at: string; id: string } | null {
  const cursor = asRecord(value);
  const [updated_at, id] = [firstText(cursor.updated_at), firstText(cursor.id)];
  return updated_at && id ? { updated_at, id } : null;
}

async function isDue(storeId: string): Promise<boolean> {
  if ((await getAppState(markerKey(storeId))) === '1') return false;
  // With no readable retry time the wait is negative and the copy is due. A retry at 16:00 seen at
  // 12:00 leaves 4 hours, so not yet; with the clock set back to 08:00 it leaves 8, over the limit
  // of 6, so it is due.
  const wait = (parseTimeMs(await getAppState(retryKey(storeId))) ?? 0) - nowMs();
  // A longer wait than was ever set means that the clock has gone back.
  return wait <= 0 || wait > HYDRATE_RETRY_MS;
}

/**
 * A row that points to a business profile is a contact; one without that field is a profile
 * itself.
 */
const toChange = (data: JsonRecord): SyncChange => ({
  table: data.business_profile_id ? 'customer_profile_contacts' : 'customer_profiles',
  operation: 'update',
  data,
});

/**
 * Runs inside the caller's transaction, so the rows and the place after them are stored together.
 * If it fails, the same page is requested again.
 */
async function applyPage(db: LocalDb, storeId: string, page: JsonRecord): Promise<PageOutcome> {
  // As changes, because the feed may have brought a newer state while the page was on its way.
  await applyChanges(asRecords(page.rows).map(toChange), await openApplyContext(db, storeId));
  if (!page.hasMore) {
    await markCustomerProfilesComplete(db, storeId);
    return 'complete';
  }
  const next = parseProfileSnapshotCursor(page.next);
  // More rows are promised but no usable place is given. Going on would request the same page
  // again, so the run stops, keeping the rows just applied.
  if (!next) return 'paused';
  await setAppState(cursorKey(storeId), JSON.stringify(next), db);
  return 'continue';
}

async function copyNextPage(storeId: string): Promise<PageOutcome> {
  const { customer_profile_snapshot: page } = await requestPull(
    { storeId, deviceId: await getOrCreateDeviceId() },
    {
      hydrate_customer_profiles: true,
      profile_snapshot_after: parseProfileSnapshotCursor(await getAppState(cursorKey(storeId))),
      last_sync: nowIso(),
    },
  );
  // Nothing has been written at this point, so the stored cursor stays as it was.
  if (!isRecord(page) || page.unavailable) return 'paused';
  return withDbTransaction((db) => applyPage(db, storeId, page), {
    source: 'background-sync',
    reason: 'customer-profile-hydrate:page',
  });
}

/**
 * Copies pages until one completes the copy, pauses it or throws, or the page limit is reached.
 * The last two outcomes differ: an error sets the retry wait, the limit doesn't.
 */
export const runCustomerProfileHydrate = singleFlight(async (): Promise<void> => {
  const storeId = await secureStorage.getCurrentStoreId();
  if (!storeId || !(await isDue(storeId))) return;
  const waitBeforeNextRun = () => setAppState(retryKey(storeId), toIso(nowMs() + HYDRATE_RETRY_MS));
  let outcome: PageOutcome = 'continue';
  try {
    for (let pages = 0; pages < MAX_PAGES_PER_RUN && outcome === 'continue'; pages++) {
      outcome = await copyNextPage(storeId);
    }
  } catch (error) {
    // The wait is stored before the error goes on, so a failing cloud isn't asked again at every
    // call.
    await waitBeforeNextRun();
    throw error;
  }
  if (outcome === 'paused') await waitBeforeNextRun();
});

export function scheduleCustomerProfileHydrate(): void {
  // Nobody awaits this run, so its rejection has to be caught here.
  runCustomerProfileHydrate().catch((error) =>
    console.warn('[customer-profile-hydrate] background copy paused', error),
  );
}
