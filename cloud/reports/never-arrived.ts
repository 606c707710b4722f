// Goods that were sent off, and that nobody has met since. Each place has what its record says, so none would miss them.

import type { Cloud } from '../core/cloud.ts';

/** Longer than goods take from one end of the country to the other. */
export const ARRIVED_BY = "strftime('%Y-%m-%dT%H:%M:%fZ', m.created_at, '+3 days')";

export const IS_SENT = "m.reference_type = 'transfer'";

/** A count corrects itself under the same reason. */
export const isFor = (m: string, reason: string) =>
  `coalesce(${m}.reason, '') LIKE '${reason} (%' AND ${m}.reference_type IS NOT 'count'`;

/** Into an outlet's isolation, or from there back to its floor. */
export const IS_SET_ASIDE = `(m.reference_type IS 'isolation_release' OR ${isFor('m', 'Floor removal')})`;

export const neverArrivedSql = (cloud: Cloud) => `${IS_SENT} AND ${ARRIVED_BY} < '${cloud.nowIso()}'
  AND EXISTS (SELECT 1 FROM transfers sent WHERE sent.id = m.reference_id AND sent.status = 'shipped')`;

const floorSql = (store: string) =>
  `(SELECT id FROM inventory_locations WHERE store_id = ${store} AND location_type = 'floor')`;

const placeSql = (movement: string) => `coalesce(${movement}.location_id, ${floorSql(`${movement}.store_id`)})`;

const since = (days: number) => `strftime('%Y-%m-%dT%H:%M:%fZ', @now, '-${days} days')`;

/** Many outlets count once a month. Of what moved longer ago only that matters which went away or came back around a count. */
const MOVED_LATELY = `(m.created_at > ${since(28)} OR EXISTS (SELECT 1 FROM inventory_adjustments count
  WHERE count.product_id = m.product_id AND count.reference_type = 'count'
    AND abs(julianday(count.created_at) - julianday(m.created_at)) < 3))`;

const legSql = (
  quantity: string,
) => `m.product_id, ${quantity} AS quantity, m.adjusted_by AS sender, ${placeSql('m')} AS source,
  min(m.created_at) AS left_at, came.store_id, came.created_at AS came_at, max(0, came.quantity_before) AS beside,
  ${placeSql('came')} AS place`;

/** All that one transfer has sent of a product, and what was isolated or released, which takes none: the id is that of its movement. */
const LEGS = `SELECT m.reference_id AS id, ${legSql('-sum(m.quantity_change)')}
  FROM transfers t JOIN inventory_adjustments m ON m.reference_id = t.id AND m.quantity_change < 0 AND ${IS_SENT}
  LEFT JOIN (SELECT reference_id, product_id, store_id, location_id, quantity_before, min(created_at) AS created_at
    FROM inventory_adjustments WHERE reference_id IN (SELECT t.id FROM transfers t WHERE t.updated_at > ${since(100)}) AND quantity_change > 0
      AND reference_type = 'transfer' GROUP BY reference_id, product_id) came ON came.reference_id = t.id AND came.product_id = m.product_id
  WHERE t.updated_at > ${since(100)} AND ${MOVED_LATELY} GROUP BY t.id, m.product_id
  UNION ALL
  SELECT m.id, ${legSql('0 - m.quantity_change')} FROM inventory_adjustments m JOIN inventory_adjustments came
    ON came.product_id = m.product_id AND came.store_id = m.store_id AND came.quantity_change = 0 - m.quantity_change
      AND iif(m.reference_type IS 'isolation_release', came.reference_id = m.id, ${isFor('came', 'Isolated from floor')}
        AND abs(julianday(came.created_at) - julianday(m.created_at)) < 0.01)
  WHERE m.created_at > ${since(100)} AND m.quantity_change < 0 AND ${IS_SET_ASIDE} AND ${MOVED_LATELY} GROUP BY m.id`;

/**
 * Somebody else has counted them there, or sold more than lay beside them and has come since. Without the plus, SQLite would go
 * through all that moved at the outlet.
 */
const wereMetSql = (leg: string, until: string) => `${leg}.beside + ${leg}.quantity <= (
  SELECT total(iif(met.reference_type = 'count', 1e9, -met.quantity_change))
    FROM inventory_adjustments met WHERE met.product_id = ${leg}.product_id AND +met.store_id = ${leg}.store_id
      AND ${placeSql('met')} = ${leg}.place AND met.created_at BETWEEN ${leg}.came_at AND ${until}
      AND met.reference_id IS NOT ${leg}.id AND met.created_at > ${leg}.came_at AND (met.reference_type = 'sale' OR met.quantity_change > 0
        OR met.reference_type = 'count' AND met.adjusted_by IS NOT ${leg}.sender))`;

/** Somebody works where goods lie for days, and whoever drives a van reads what is put into it. */
const wereSeenSql = (leg: string, until: string) => `(julianday(${until}) - julianday(${leg}.came_at) >= 3
  OR EXISTS (SELECT 1 FROM inventory_locations WHERE id = ${leg}.place AND location_type = 'agent_bag'))`;

/**
 * Somebody else has counted the place that they had left, and could not miss them. A van that is loaded each morning is often
 * away by then, but sells some of them.
 */
const wereAwaySql = (leg: string, until: string) => `(EXISTS (SELECT 1 FROM inventory_adjustments count
  WHERE count.product_id = ${leg}.product_id AND count.reference_type = 'count' AND count.adjusted_by IS NOT ${leg}.sender
    AND ${placeSql('count')} = ${leg}.source AND count.created_at BETWEEN ${leg}.left_at AND ${until})
  AND ${leg}.quantity > 5 * (SELECT total(-sold.quantity_change) FROM inventory_adjustments sold
    WHERE sold.product_id = ${leg}.product_id AND ${placeSql('sold')} = ${leg}.place AND sold.reference_type = 'sale'
      AND sold.created_at BETWEEN ${leg}.came_at AND ${until}))`;

/**
 * From the last transfers back to those that had brought the same goods. The next may leave before the last has come. Where
 * they should have been seen on the way, they still were not if they were away at one count after the other.
 */
const ON_THE_MOVE = `WITH RECURSIVE legs AS MATERIALIZED (${LEGS}),
  way AS (
    SELECT id AS last, id, product_id, source, left_at,
      came_at IS NOT NULL AND ${wereSeenSql('legs', '@now')} AS seen, ${wereAwaySql('legs', '@now')} AS away FROM legs
    WHERE iif(came_at IS NULL, julianday(@now) - julianday(left_at) < 3, NOT ${wereMetSql('legs', '@now')})
      AND NOT EXISTS (SELECT 1 FROM legs next WHERE next.product_id = legs.product_id AND next.source = legs.place
        AND next.left_at > legs.left_at AND next.quantity >= legs.quantity)
    UNION
    SELECT way.last, legs.id, way.product_id, legs.source, legs.left_at,
      way.seen OR ${wereSeenSql('legs', 'way.left_at')}, min(2, way.away + ${wereAwaySql('legs', 'way.left_at')})
    FROM way JOIN legs ON legs.product_id = way.product_id AND legs.place = way.source AND legs.left_at < way.left_at
    WHERE NOT ${wereMetSql('legs', 'way.left_at')}
  )
  SELECT m.id FROM (
    SELECT DISTINCT last, product_id FROM way WHERE julianday(@now) - julianday(left_at) > 14 AND (NOT seen OR away = 2)
  ) way JOIN inventory_adjustments m ON way.last IN (m.reference_id, m.id) AND m.product_id = way.product_id AND m.quantity_change < 0`;

/**
 * The last movements of goods that have been sent from place to place for two weeks: somebody could receive them on record and
 * send them on for ever.
 */
export const movedOnAndOn = (cloud: Cloud): string[] => cloud.db.column(ON_THE_MOVE, { now: cloud.nowIso() });
