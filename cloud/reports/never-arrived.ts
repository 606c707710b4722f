// Goods that were sent off, and that nobody has met since. Each place has what its record says, so none would miss them.

import type { Cloud } from '../core/cloud.ts';

/** Longer than goods take from one end of the country to the other. */
export const ARRIVED_BY = "strftime('%Y-%m-%dT%H:%M:%fZ', m.created_at, '+3 days')";

export const IS_SENT = "m.reference_type = 'transfer'";

export const neverArrivedSql = (cloud: Cloud) => `${IS_SENT} AND ${ARRIVED_BY} < '${cloud.nowIso()}'
  AND EXISTS (SELECT 1 FROM transfers sent WHERE sent.id = m.reference_id AND sent.status = 'shipped')`;

/** Between an outlet's floor and its isolation goods go back and forth without a transfer. */
const placeSql = (location: string) => `coalesce((SELECT store_id FROM inventory_locations
  WHERE id = ${location} AND location_type IN ('floor', 'isolation')), ${location})`;

const LEGS = `SELECT m.id, m.product_id, -m.quantity_change AS quantity, m.adjusted_by AS sender,
    ${placeSql('m.location_id')} AS source, m.created_at AS left_at, came.store_id, came.created_at AS came_at,
    came.location_id AS destination, ${placeSql('came.location_id')} AS place
  FROM transfers t JOIN inventory_adjustments m ON m.reference_id = t.id AND m.quantity_change < 0 AND ${IS_SENT}
  LEFT JOIN inventory_adjustments came
    ON came.reference_id = t.id AND came.product_id = m.product_id AND came.quantity_change > 0
  WHERE t.updated_at > strftime('%Y-%m-%dT%H:%M:%fZ', @now, '-28 days')`;

const FLOOR = "(SELECT id FROM inventory_locations WHERE store_id = met.store_id AND location_type = 'floor')";

/**
 * They stayed for three days, or somebody else has counted or sold as many there. Whoever drives a van reads what is put into
 * it.
 */
const wereMetSql = (leg: string, until: string) => `(julianday(${until}) - julianday(${leg}.came_at) >= 3
  OR EXISTS (SELECT 1 FROM inventory_locations WHERE id = ${leg}.destination AND location_type = 'agent_bag')
  OR ${leg}.quantity <= (SELECT total(iif(met.reference_type = 'count', ${leg}.quantity, -met.quantity_change))
    FROM inventory_adjustments met WHERE met.product_id = ${leg}.product_id AND met.store_id = ${leg}.store_id
      AND coalesce(met.location_id, ${FLOOR}) = ${leg}.destination
      AND met.created_at BETWEEN ${leg}.came_at AND ${until}
      AND (met.reference_type = 'sale' OR met.reference_type = 'count' AND met.adjusted_by IS NOT ${leg}.sender)))`;

/** From the last transfers back to those that had brought the same goods. */
const ON_THE_MOVE = `WITH RECURSIVE legs AS MATERIALIZED (${LEGS}),
  way AS (
    SELECT id AS last, id, product_id, source, left_at FROM legs
    WHERE iif(came_at IS NULL, julianday(@now) - julianday(left_at) < 3, NOT ${wereMetSql('legs', '@now')})
      AND NOT EXISTS (SELECT 1 FROM legs next WHERE next.product_id = legs.product_id AND next.source = legs.place
        AND next.left_at >= legs.came_at AND next.quantity >= legs.quantity)
    UNION
    SELECT way.last, legs.id, way.product_id, legs.source, legs.left_at FROM way JOIN legs
      ON legs.product_id = way.product_id AND legs.place = way.source AND legs.came_at <= way.left_at
    WHERE NOT ${wereMetSql('legs', 'way.left_at')}
  )
  SELECT DISTINCT last FROM way WHERE julianday(@now) - julianday(left_at) > 14`;

/**
 * The last movement of goods that have been sent from place to place for two weeks: somebody could receive them on record and
 * send them on for ever.
 */
export const movedOnAndOn = (cloud: Cloud): string[] => cloud.db.column(ON_THE_MOVE, { now: cloud.nowIso() });
