import { getRow, updateRow } from '#db/rows.ts';
import { coerceRow } from '#db/schema/coerce.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { firstNumber, firstText } from '#lib/values.ts';
import {
  adoptMergedCustomerInDb,
  repointTillAfterCommit,
  TABLES_FOLLOWING_A_MERGE,
} from '#services/customers/server-merge.ts';
import { omitCustomerDerivedStats } from '#services/customers/upload-payloads.ts';
import { hasOwnVersion } from '#services/outbox/kept-here.ts';
import { hasPending } from '#services/outbox/queries.ts';
import type { Answered } from './types.ts';

/**
 * So that the next edit names the version that the cloud now holds. The details come with it: an edit of this version
 * with older details would undo what a colleague changed in between.
 */
async function adoptVersion(id: string, server: Record<string, unknown>, db: LocalDb): Promise<void> {
  const version = firstNumber(server.version);
  if (version === null || (await hasOwnVersion('customers', id, db))) return;
  const local = await getRow('customers', id, db);
  if (!local || (local.version ?? 0) > version) return;
  const { credit_balance_cents, ...details } = coerceRow('customers', omitCustomerDerivedStats(server));
  await withDbTransaction((db) => updateRow('customers', id, details, db), {
    db,
    source: 'background-sync',
  });
}

function adoptMerge(loserId: string, winnerId: string, server: Record<string, unknown>, db: LocalDb): Promise<void> {
  return withDbTransaction(
    async (db) => {
      const local = await getRow('customers', winnerId, db);
      // An upload that is sent again gets its first answer, and the feed may have brought a newer row since.
      const isNewerHere = (local?.version ?? 0) > (firstNumber(server.version) ?? Infinity);
      const keepLocalWinner = isNewerHere || (await hasPending('customers', winnerId, db));
      await adoptMergedCustomerInDb(db, loserId, { ...(keepLocalWinner ? {} : server), id: winnerId });
      repointTillAfterCommit(loserId, winnerId, db);
    },
    { db, changed: ['customers', ...TABLES_FOLLOWING_A_MERGE], source: 'background-sync', reason: 'CUSTOMER_MERGED' },
  );
}

export function adoptCustomerAfterPush({ row, result }: Answered, db: LocalDb): Promise<void> {
  const server = result.row ?? {};
  const winnerId = firstText(result.winner_id, server.id) ?? row.entity_id;
  return winnerId === row.entity_id
    ? adoptVersion(winnerId, server, db)
    : adoptMerge(row.entity_id, winnerId, server, db);
}
