// The outbox as the person at the till counts it. A sale is one change, though its goods and its debt go up as rows of
// their own, and so is a product's new price.
import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import type { LocalDb } from '#db/types.ts';
import { wordGroup } from '#lib/trade/word-group.ts';
import { VOID_OF } from './edit-payload.ts';
import { SQL_NEEDS_REVIEW, SQL_OPEN } from './rules.ts';
import { openRowCount } from './summary.ts';
import type { SyncQueueSummary } from './types.ts';

const PAYLOAD = jsonOrEmpty('payload');

const WHOLE_SALE = wordGroup('transactions', 'sales', 'orders');

/** The sale, return or order that a row belongs to; null for any other row. A cheque clears long after its sale. */
export const SQL_SALE_ID = `CASE
  WHEN entity_type IN ${WHOLE_SALE.list} THEN substr(entity_id, instr(entity_id, ':') + 1)
  WHEN entity_type = 'inventory' AND ${PAYLOAD} ->> '$.reference_type' IN ('sale', 'void', 'return')
    THEN ${PAYLOAD} ->> '$.reference_id'
  WHEN entity_type = 'credit_transactions' AND NOT (operation = 'update' AND ${PAYLOAD} ->> '$.type' = 'cheque')
    THEN COALESCE(${PAYLOAD} ->> '$.${VOID_OF}', ${PAYLOAD} ->> '$.transaction_id')
  ELSE ${PAYLOAD} ->> '$.${VOID_OF}' END`;

/** What a person made as one change: a sale, or an edit of a product, whose units and volume prices have rows too. */
export const SQL_CHANGE_ID = `COALESCE(${PAYLOAD} ->> '$.samples_of', ${SQL_SALE_ID}, CASE WHEN entity_type = 'products' THEN entity_id
  WHEN entity_type IN ('product_uom_stacks', 'product_price_tiers') THEN ${PAYLOAD} ->> '$.product_id' END, id)`;

/**
 * The goods and the debt of a sale, as against the sale itself. To give one up would put sold goods back into the
 * books, or forgive what the customer owes.
 */
export const isPartOfSale = (entityType: string, saleId: string | null | undefined): boolean =>
  Boolean(saleId) && !isWholeSale(entityType);

export const isWholeSale = (entityType: string): boolean => WHOLE_SALE.includes(entityType);

const leads = (entityType: string): boolean => isWholeSale(entityType) || entityType === 'products';

/** One group for each change, led by the sale or product itself. Groups stay in the order of their first rows. */
export function groupByChange<T extends { entityType: string; changeId: string }>(rows: T[]): T[][] {
  const groups = Map.groupBy(rows, ({ changeId }) => changeId);
  return [...groups.values()].map((group) =>
    group.sort((a, b) => Number(leads(b.entityType)) - Number(leads(a.entityType))),
  );
}

/** Who looks. Without one, every change counts as theirs. */
export interface Decider {
  userId: string | null;
  /** An owner or manager decides for everybody. */
  decidesForAll: boolean;
}

type Condition = [sql: string, params: (string | null)[]];

const SQL_OUTLET_ID = `COALESCE(${['store_id', 'storeId', 'tenant_id', 'data.store_id', 'transaction.store_id']
  .map((key) => `${PAYLOAD} ->> '$.${key}'`)
  .join(', ')})`;

const businessesOf = (
  userId: string,
) => `SELECT stores.merchant_id FROM store_members JOIN stores ON stores.id = store_id
  WHERE user_id = ${userId} AND stores.merchant_id IS NOT NULL`;

const IS_ELSEWHERE = `merchant_id NOT IN (${businessesOf('?1')} AND store_members.status = 'active')`;

/**
 * Others who use this device have left it here for a business where the decider does not work. It is not theirs to see
 * or to decide, and waits until one of its own people signs in. What names no outlet may be of each business of its author.
 */
const SQL_OF_OTHER_BUSINESS = `(?1 IS NOT NULL AND created_by_user_id IS NOT ?1 AND COALESCE(
  (SELECT ${IS_ELSEWHERE} FROM stores WHERE id = ${SQL_OUTLET_ID} AND merchant_id IS NOT NULL),
  (SELECT min(${IS_ELSEWHERE}) FROM (${businessesOf('created_by_user_id')})), 0))`;

export const sqlIsOfOtherBusiness = (decider?: Decider): Condition =>
  decider ? [SQL_OF_OTHER_BUSINESS, [decider.userId]] : ['0', []];

/** A sale can be sent again by anybody. A price that somebody else set is not the cashier's to choose. */
export function sqlIsTheirs(decider?: Decider): Condition {
  const [isOfOthers, params] = sqlIsOfOtherBusiness(decider);
  const isOwn = `(${SQL_SALE_ID} IS NOT NULL OR COALESCE(created_by_user_id, ?1) IS ?1)`;
  return [`(NOT ${isOfOthers} AND ${!decider || decider.decidesForAll ? '1' : isOwn})`, params];
}

export type ChangeCounts = Pick<SyncQueueSummary, 'pending' | 'processing' | 'failed' | 'needsReview'> & {
  /** Wait for an owner or manager to choose, and are in no other count. */
  needsManager: number;
  /** Wait for somebody of another business to sign in, and are in no other count. */
  ofOthers: number;
};

export const NO_CHANGES: ChangeCounts = {
  pending: 0,
  processing: 0,
  failed: 0,
  needsReview: 0,
  needsManager: 0,
  ofOthers: 0,
};

/** A change counts once, for the row that is worst off. */
export function countChangesWaiting(decider?: Decider, db?: LocalDb): Promise<ChangeCounts> {
  const [isTheirs, params] = sqlIsTheirs(decider);
  const [isOfOthers] = sqlIsOfOtherBusiness(decider);
  return withLocalDb(async (db) => {
    const groups = await db.all<{ state: number; count: number }>(
      `SELECT state, COUNT(*) AS count FROM (
         SELECT MAX(CASE WHEN ${isOfOthers} THEN 5 WHEN ${SQL_NEEDS_REVIEW} THEN iif(${isTheirs}, 4, 3) WHEN sync_status = 'failed' THEN 2
           WHEN sync_status = 'processing' THEN 1 ELSE 0 END) AS state
         FROM sync_queue WHERE ${SQL_OPEN} GROUP BY ${SQL_CHANGE_ID}) GROUP BY state`,
      params,
    );
    const [pending, processing, retrying, needsManager, needsReview, ofOthers] = [0, 1, 2, 3, 4, 5].map(
      (state) => groups.find((group) => group.state === state)?.count ?? 0,
    ) as [number, number, number, number, number, number];
    return { pending, processing, failed: retrying + needsReview, needsReview, needsManager, ofOthers };
  }, db);
}

/** Those that go up without anybody's help. */
export const countUnderWay = (counts: ChangeCounts): number => openRowCount(counts) - counts.needsReview;
