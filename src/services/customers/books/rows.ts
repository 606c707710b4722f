// A customer with their owner and their latest open cover, as the managers' screens list them.
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { firstText } from '#lib/values.ts';
import { ASSIGNABLE, OPEN_COVER } from './cover-reads.ts';
import { ownerDisplayName, ownerDisplayOrPool, territoryLabel } from './labels.ts';
import { type Condition, joinConditions, ownedBy } from './scope.ts';

/** Whose customers: everybody's, nobody's, or one rep's. */
export type OwnerFilter = { kind: 'all' } | { kind: 'pool' } | { kind: 'owner'; ownerUserId: string };

/**
 * Gives a string that parseOwnerFilter turns back into the same filter: owner "u7" becomes
 * "owner:u7", while the other two kinds are their own key.
 */
export const ownerFilterKey = (filter: OwnerFilter): string =>
  filter.kind === 'owner' ? `owner:${filter.ownerUserId}` : filter.kind;

export function parseOwnerFilter(key: string | null | undefined): OwnerFilter {
  // The pattern wants at least one character after the colon, so a bare "owner:" names nobody.
  // Like null or an unknown key, it ends up as "all"; only the exact word "pool" gives the pool.
  const ownerUserId = /^owner:(.+)$/.exec(key ?? '')?.[1];
  return ownerUserId ? { kind: 'owner', ownerUserId } : { kind: key === 'pool' ? 'pool' : 'all' };
}

export interface BookRow {
  id: string;
  name: string;
  phone: string | null;
  area: string | null;
  /**
   * Null puts the customer in the pool, which is also how bookCondition finds the pool.
   */
  ownerUserId: string | null;
  ownerName: string;
  coverId: string | null;
  coverRepUserId: string | null;
  coverRepName: string | null;
  coverReason: string | null;
  isCovered: boolean;
  /**
   * Comes from total_visits on the customer's row; no orders are counted here.
   */
  orderCount: number;
  dueCents: number;
  updatedAt: string | null;
}

/**
 * The raw row of the query in readBookRows: the fields SQL can fill by itself, plus the name and
 * place parts from which toBookRow works out the omitted ones. Its keys must match the column
 * aliases there.
 */
type Joined = Omit<BookRow, 'area' | 'ownerName' | 'coverRepName' | 'isCovered'> &
  Record<'institution' | 'town' | 'address' | `${'owner' | 'rep'}_${'first' | 'last' | 'username'}`, string | null>;

/**
 * The party type is part of the join, so an institution id on any other type of customer brings in
 * no institution name.
 */
const CUSTOMERS = `customers c
  LEFT JOIN institutions institution ON institution.id = c.institution_id AND c.party_type = 'institution'`;

/**
 * The subquery picks one cover at most, so a customer stays one row however many covers are open,
 * and one without covers stays with nulls. In SQLite the plus sign keeps the store comparison from
 * being used for an index lookup.
 */
const LATEST_COVER = `LEFT JOIN customer_service_covers shown ON shown.id = (
  SELECT cover.id FROM customer_service_covers cover
  WHERE cover.customer_id = c.id AND +cover.store_id = c.store_id AND ${OPEN_COVER} ORDER BY cover.starts_at DESC LIMIT 1)`;

/**
 * An inner join, so customers without an open cover drop out and one with two open covers comes
 * twice.
 */
const EVERY_COVER = `JOIN customer_service_covers shown
  ON shown.customer_id = c.id AND shown.ends_at IS NULL AND shown.deleted_at IS NULL`;

/** As a limit. */
export const ALL_ROWS = -1;

function toBookRow(row: Joined): BookRow {
  const { id, ownerUserId, coverId, coverRepUserId, coverReason, orderCount, dueCents, updatedAt } = row;
  const namesOf = (who: 'owner' | 'rep') => ({
    first_name: row[`${who}_first`],
    last_name: row[`${who}_last`],
    username: row[`${who}_username`],
  });
  // An institution's name goes before the customer's own. Without a covering rep, coverRepName
  // passes the null on and isCovered is false.
  return {
    id,
    ownerUserId,
    coverId,
    coverRepUserId,
    coverReason,
    orderCount,
    dueCents,
    updatedAt,
    name: firstText(row.institution, row.name) ?? 'Customer',
    phone: firstText(row.phone),
    area: territoryLabel(row),
    ownerName: ownerDisplayOrPool(ownerUserId, namesOf('owner')),
    coverRepName: coverRepUserId && ownerDisplayName(namesOf('rep')),
    isCovered: coverRepUserId !== null,
  };
}

/**
 * Parameters must follow the order of the question marks: the store, then the owner if one is
 * chosen, then whatever the caller adds. "All" adds no owner clause, and the pool adds one without
 * a parameter.
 */
export const bookCondition = (storeId: string, filter: OwnerFilter, ...more: Condition[]): Condition =>
  joinConditions('AND', [
    { sql: `c.store_id = ? AND ${ASSIGNABLE}`, params: [storeId] },
    ...(filter.kind === 'all' ? [] : [ownedBy(filter.kind === 'owner' ? filter.ownerUserId : null)]),
    ...more,
  ]);

/** By name. With `perCover`, only covered customers, once for each of their open covers. */
export async function readBookRows(
  where: Condition,
  { limit = ALL_ROWS, offset = 0, perCover = false } = {},
  db?: LocalDb,
) {
  // A limit of -1 means no limit in SQLite, which still lets the offset apply. The offset is bound
  // last because its question mark comes after those of the condition. The id settles the order of
  // customers with equal names, so that pages do not swap them.
  const rows = await withLocalDb(
    (db) =>
      db.all<Joined>(
        `SELECT c.id, c.name, c.phone, c.town, c.address, institution.name AS institution, c.updated_at AS updatedAt,
         c.primary_owner_id AS ownerUserId, c.total_visits AS orderCount, c.credit_balance_cents AS dueCents,
         shown.id AS coverId, shown.rep_user_id AS coverRepUserId, shown.reason AS coverReason,
         owner.first_name AS owner_first, owner.last_name AS owner_last, owner.username AS owner_username,
         rep.first_name AS rep_first, rep.last_name AS rep_last, rep.username AS rep_username
       FROM ${CUSTOMERS} ${perCover ? EVERY_COVER : LATEST_COVER}
       LEFT JOIN users owner ON owner.id = c.primary_owner_id
       LEFT JOIN users rep ON rep.id = shown.rep_user_id
       WHERE ${where.sql} ORDER BY c.name, c.id LIMIT ${limit} OFFSET ?`,
        [...where.params, offset],
      ),
    db,
  );
  return rows.map(toBookRow);
}

/**
 * Counts customers, not covers: no cover is joined, so the condition may not mention "shown", and
 * the result is not the length of a list read with perCover.
 */
export async function countBookRows({ sql, params }: Condition, db?: LocalDb): Promise<number> {
  const row = await withLocalDb(
    (db) => db.first<{ count: number }>(`SELECT COUNT(*) AS count FROM ${CUSTOMERS} WHERE ${sql}`, params),
    db,
  );
  return row?.count ?? 0;
}

export const countUnownedBookCustomers = (storeId: string, db?: LocalDb): Promise<number> =>
  countBookRows(bookCondition(storeId, { kind: 'pool' }), db);
