// Whether a download may write its sales before it ends, and where.
import { beginBulkWriting, endBulkWriting } from '#db/bulk-writing.ts';
import { compactDatabase } from '#db/compact.ts';
import { withLocalDb } from '#db/connection.ts';
import type { runManyLater } from '#db/guest.ts';
import { claimSideTables, hasSideTables, newSideName, type SideTables, sideTables } from '#db/side-tables.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { readLocalWork } from '../../apply/local-work.ts';
import type { SnapshotImporter } from '../worker/importer.ts';
import type { Receive } from './receive-json.ts';

const TABLES = ['transactions', 'transaction_items', 'sales', 'sale_items'] as const;

const ANY_SALE = TABLES.map((table) => `EXISTS (SELECT 1 FROM ${table})`).join(' OR ');

export interface EarlyWriting {
  /** Of the side tables. */
  name: string;
  runManyLater: typeof runManyLater;
  transact(work: (db: LocalDb) => Promise<void>): Promise<void>;
}

export const earlyTables = (name: string): SideTables => sideTables(name, TABLES);

/** Where the device has sales, or changes of some, the cloud's must be weighed against them row by row. */
const hasSales = async (db: LocalDb): Promise<boolean> =>
  (await db.first(`SELECT 1 WHERE ${ANY_SALE}`)) !== null ||
  (await readLocalWork(db)).saleIds.size > 0 ||
  (await hasSideTables(db));

/** The same importer, which writes the sales of a new device while they arrive, unless their database is about to go. */
export function writingEarly(importer: SnapshotImporter, { isAllowed = true } = {}) {
  let name: string | null = null;
  let claim = Promise.resolve(() => {});

  /** Removes what was written for a download that came to nothing. */
  async function endEarly(): Promise<void> {
    if (!name) return;
    const tables = earlyTables(name);
    name = null;
    await attempt('[StoreService] What had arrived is removed at the next start', async () => {
      await withDbTransaction((db) => tables.drop(db), { label: 'drop early sales' });
      await withLocalDb(compactDatabase);
    });
    (await claim)();
    await endBulkWriting();
  }

  /** Undefined where all must wait for the end. */
  async function offer(): Promise<EarlyWriting | undefined> {
    await endEarly();
    if (!isAllowed || (await withDbTransaction(hasSales, { label: 'look for sales' }))) return undefined;
    const newName = newSideName();
    return {
      name: newName,
      runManyLater: (sql, rows) => ({ bytes: 0, write: (db) => db.runMany(sql, rows) }),
      async transact(work) {
        if (!name) {
          name = newName;
          claim = claimSideTables(newName);
          await Promise.all([claim, beginBulkWriting()]);
        }
        await withDbTransaction(work, { label: 'early sales' });
      },
    };
  }

  return {
    ...importer,
    endEarly,
    receive: async (...[url, headers, options]: Parameters<Receive>) =>
      importer.receive(url, headers, { ...options, early: await offer() }),
  };
}
