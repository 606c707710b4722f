// Offered to callers to come: what an answer of the cloud asks of this device, and whether it lags behind.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { asRecord, firstNumber } from '#lib/values.ts';
import { openRecommendedQuickFix, type QuickFixOptions } from './quick-fix.ts';
import { withSupportCode } from './support-codes.ts';

/** Opens the assistant for the `device_action` of an answer; false when it names none. */
export const promptProtocolQuickFixIfNeeded = (reply: unknown, options?: QuickFixOptions): boolean =>
  openRecommendedQuickFix({ recommended_action: asRecord(reply).device_action }, options);

/** 0 when it is not known. */
export async function getLocalStoreProtocolVersion(storeId: string, db?: LocalDb): Promise<number> {
  const sql = 'SELECT store_protocol_version AS version FROM store_settings WHERE store_id = ?';
  const row = await withLocalDb((db) => db.first<{ version: unknown }>(sql, [storeId]), db).catch((error) => {
    console.warn('[storeProtocol] Failed to read the protocol version:', error);
    return null;
  });
  return firstNumber(row?.version) ?? 0;
}

export const isLocalProtocolStale = async (storeId: string, serverVersion: number, db?: LocalDb): Promise<boolean> =>
  (await getLocalStoreProtocolVersion(storeId, db)) < serverVersion;

export const SERVER_UNREACHABLE_USER_MESSAGE = withSupportCode(
  "Your internet looks fine, but our servers aren't responding right now. Please try again in a few minutes.",
  'SERVICE_DOWN',
);
