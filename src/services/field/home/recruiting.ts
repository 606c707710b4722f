// How many customers a rep has brought in, and how many are theirs.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { ifKeptHere } from '#db/kept-here.ts';
import type { LocalDb } from '#db/types.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, listOf, numeric, textOrNull } from '#services/cloud/reply.ts';

/**
 * Gets recruiting counts in two separate ways: from the cloud for a store, with a row for each
 * user, or from the local database for one rep. Neither falls back to the other; the caller
 * chooses. A count that is null or absent in the cloud's reply is read as 0.
 */
const count = v.nullish(numeric, 0);

const Recruiting = v.looseObject({
  store_pool_owned: count,
  unattributed_created: count,
  rows: listOf(v.looseObject({ user_id: v.string(), display_name: textOrNull, created: count, owned: count })),
});

export function fetchCustomerRecruiting(
  storeId: string,
  { month, from, to }: { month?: string; from?: string; to?: string } = {},
  signal?: AbortSignal,
) {
  // Undefined and empty values are left out, so with none given the path has no question mark.
  const given = Object.entries({ month, from, to }).flatMap(([name, value]) => (value ? [[name, value]] : []));
  const query = given.length > 0 ? `?${new URLSearchParams(given)}` : '';
  return checked(
    Recruiting,
    apiClient.get(apiPath`/stores/${storeId}/customers/recruiting` + query, undefined, { signal }),
  );
}

export async function countLocalRecruiting(rep: { storeId: string; userId: string; fromIso?: string }, db?: LocalDb) {
  // Each comparison yields 1 or 0, so TOTAL counts the matches, and it gives 0 where SUM would
  // give NULL over no rows. The start time limits both counts by when the customer was created,
  // also the owned ones; null lifts the limit.
  const sql = `SELECT TOTAL(created_by = ?2) AS created, TOTAL(primary_owner_id = ?2) AS owned FROM customers
    WHERE store_id = ?1 AND deleted_at IS NULL AND (?3 IS NULL OR created_at >= ?3)`;
  const params = [rep.storeId, rep.userId, rep.fromIso ?? null];
  const counts = await ifKeptHere(() =>
    withLocalDb((db) => db.first<{ created: number; owned: number }>(sql, params), db),
  );
  return counts ?? { created: 0, owned: 0 };
}
