// What somebody says only after a count to have lain there by then, whoever has counted could not miss. So it is lost by whoever says so.

import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { heardAtSql, madeAfterSql, namedBySql, sentBySql } from '../members/members.ts';
import { TOLERANCE } from '../sales/lines.ts';
import { floorId } from '../stock/locations.ts';
import { isLegacyOutlet } from '../stock/movements.ts';

interface LateEntry {
  staff_name: string;
  quantity: number;
}

interface Entered extends LateEntry {
  by: string | null;
  sent_by: string | null;
  /** Whether by hand, and not by counts alone. */
  is_put: 0 | 1;
  /** Whether all of it was written down only after the count. A delivery may be entered a day late. */
  is_after: 0 | 1;
  /** From when on it is said to have been there. */
  since: string;
}

/** Of the counts by these movements: each has a row for each time that it was typed or corrected. */
const LINES = `SELECT one.value AS count_id, line.rowid AS turn, line.* FROM json_each(@counts) one
  JOIN inventory_adjustments m ON m.id = one.value AND m.reference_type = 'count'
  JOIN inventory_adjustments line ON line.reference_id = m.reference_id AND line.reference_type = 'count'
    AND line.product_id = m.product_id AND line.location_id IS m.location_id AND line.adjusted_by IS m.adjusted_by`;

/** Whatever has corrected the count was heard after it, and may have waited on a device since before. */
const AFTER_IT = `SELECT count_id, count.reference_id, movement_id AS cause_id, 0 - line.quantity_change AS quantity,
    (${madeAfterSql('inventory', 'movement_id')} < at) IS NOT TRUE AS is_after
  FROM line JOIN count_corrections caused ON caused.id = line.id JOIN count USING (count_id)`;

/** The floor of an outlet that keeps no balances may be named or not. */
const isAtPlace = (row: string, isLegacy: boolean) =>
  `${row}.product_id = count.product_id AND ${row}.store_id = count.store_id AND ${
    isLegacy
      ? `coalesce(${row}.location_id, @floor) = coalesce(count.location_id, @floor)`
      : `${row}.location_id IS count.location_id`
  }`;

/** What is older than a figure that had been heard by then is evened out there. */
const heldSince = (isLegacy: boolean) => `coalesce((SELECT max(known.created_at) FROM inventory_adjustments known
  WHERE ${isAtPlace('known', isLegacy)} AND known.created_at < at AND known.reference_type = 'count'
    AND ${heardAtSql('inventory', 'known.id')} <= at AND known.id NOT IN (SELECT movement_id FROM untyped_counts)), '')`;

/** Of a correction, what has caused it, and else the count itself. */
const CAUSE = `iif(other.reference_type = 'count', coalesce((SELECT movement_id FROM count_corrections WHERE id = other.id),
  (SELECT first.id FROM inventory_adjustments first WHERE first.reference_id = other.reference_id AND first.reference_type = 'count'
    AND first.product_id = other.product_id ORDER BY first.rowid LIMIT 1)), other.id)`;

/** A count is heard once its sheet is posted, or its till has a network again. Its till may have known of what is heard meanwhile. */
const aheadOfIt = (isLegacy: boolean) => `SELECT count_id, count.reference_id, cause.id, other.quantity_change, FALSE
  FROM count JOIN inventory_adjustments other ON ${isAtPlace('other', isLegacy)} AND other.created_at <= at AND other.created_at > held
    JOIN inventory_adjustments cause ON cause.id = ${CAUSE}
  WHERE other.rowid < first_turn AND other.quantity_change <> 0 AND NOT ${OF_SALE.sql('other.reference_type')} AND cause.created_at > held
    AND ${heardAtSql('inventory', 'cause.id')} > at`;

/** Of one product at one place, those that have missed or found most. Who takes more has larger losses in their own name. */
const MOST_COUNTS = 20;

const lateEntriesSql = (isLegacy: boolean) => `WITH line AS MATERIALIZED (${LINES}),
    count AS MATERIALIZED (SELECT *, ${heldSince(isLegacy)} AS held FROM (
      SELECT count_id, product_id, store_id, location_id, reference_id, min(created_at) AS at, min(turn) AS first_turn,
        row_number() OVER (PARTITION BY product_id, store_id, location_id ORDER BY abs(total(quantity_change)) DESC) AS size_rank
      FROM line GROUP BY count_id) count WHERE size_rank <= ${MOST_COUNTS})
  SELECT count_id, coalesce(${namedBySql('inventory', 'entry.id', 'entry.adjusted_by')}, 'Team member') AS staff_name, entry.adjusted_by AS by,
    ${sentBySql('inventory', 'entry.id')} AS sent_by, max(entry.reference_type IS NOT 'count') AS is_put,
    min(entry.created_at) AS since, min(is_after AND entry.reference_type IS NOT 'consignment') AS is_after, total(quantity) AS quantity
  FROM (${AFTER_IT} UNION ALL ${aheadOfIt(isLegacy)}) late JOIN inventory_adjustments entry ON entry.id = cause_id
  WHERE NOT ${OF_SALE.sql('entry.reference_type')} AND (entry.reference_type IS NOT 'count' OR entry.reference_id <> late.reference_id)
  GROUP BY 1, 2, 3, 4 HAVING total(quantity) > ${TOLERANCE}`;

const [LATE_ENTRIES, OF_LEGACY_OUTLET] = [lateEntriesSql(false), lateEntriesSql(true)];

interface Loss {
  movement_id: string;
  store_id: string;
  staff_name: string | null;
  quantity: number;
}

/** By the ids of the counts' movements, which may be any others as well. */
export function enteredAfter(cloud: Cloud, storeId: string, movementIds: string[]): Map<string, Entered[]> {
  const sql = isLegacyOutlet(cloud, storeId) ? OF_LEGACY_OUTLET : LATE_ENTRIES;
  const counts = { counts: JSON.stringify(movementIds), floor: floorId(storeId) };
  return Map.groupBy(cloud.db.all<Entered & { count_id: string }>(sql, counts), ({ count_id }) => count_id);
}

/** What of these is lost by others than whoever has counted. They are below 0, and may be of anything. */
export function lateEntriesOf(cloud: Cloud, losses: readonly Loss[]): Map<string, LateEntry[]> {
  const found = new Map<string, LateEntry[]>();
  for (const [storeId, own] of Map.groupBy(losses, ({ store_id }) => store_id)) {
    const movementIds = own.map(({ movement_id }) => movement_id);
    const entered = enteredAfter(cloud, storeId, movementIds);
    for (const { movement_id, staff_name, quantity } of own) {
      const late = entered.get(movement_id) ?? [];
      const isAllLost = sumBy(late, (each) => each.quantity) <= 0 - quantity;
      const either = (...names: string[]) => {
        // What a colleague says of whoever has counted names them as well.
        const isNamed = names.some((name) => name.startsWith(`${staff_name},`));
        return [...new Set([isNamed ? [] : (staff_name ?? []), ...names].flat())].join(' or ');
      };
      // Where some of it was there, nobody can say whose the others are.
      const ofAny = [{ staff_name: either(...late.map((each) => each.staff_name)), quantity: 0 - quantity }];
      const ofEach = late.map(({ is_after, ...each }) => ({
        staff_name: is_after ? each.staff_name : either(each.staff_name),
        quantity: each.quantity,
      }));
      if (late.length > 0) found.set(movement_id, isAllLost ? ofEach : ofAny);
    }
  }
  return found;
}
