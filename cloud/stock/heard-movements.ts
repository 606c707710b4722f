// When the cloud has heard of goods that moved, whatever time a device gives them.

import { firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { floorId } from './locations.ts';
import type { Movement } from './movements.ts';

export type HeardMovement = Movement & { heard_ms: number };

export const placeOf = ({ product_id, location_id, store_id }: JsonRecord): string =>
  `${product_id} ${firstText(location_id) ?? floorId(String(store_id))}`;

const GIVEN_WAY = `SELECT present_id AS id, substr(id, 23) AS first_id FROM left_ids
  WHERE id GLOB 'inventory_adjustments:*' AND present_id NOTNULL`;

/** The ids under which movements were heard that go on under another: they have given way to an order's goods. */
export const firstIdsOf = ({ db }: Cloud): ReadonlyMap<string, string> =>
  new Map(db.all<{ id: string; first_id: string }>(GIVEN_WAY).map((row) => [row.id, row.first_id]));

const MADE_SINCE = `SELECT entity_id AS id, at_ms FROM change_log
  WHERE at_ms > ? AND table_name = 'inventory_adjustments' AND operation = 'create' ORDER BY position`;

/** What goes on under another id was heard under its first one, which may be another movement's by now. */
export function heardSince(cloud: Cloud, sinceMs: number): HeardMovement[] {
  const { db } = cloud;
  const [heard, firstIds] = [new Map<string, number>(), firstIdsOf(cloud)];
  for (const { id, at_ms } of db.all<{ id: string; at_ms: number }>(MADE_SINCE, sinceMs)) {
    const firstId = firstIds.get(id);
    const heard_ms = firstId ? heard.get(firstId) : at_ms;
    heard.delete(firstId ?? id);
    if (heard_ms !== undefined) heard.set(id, heard_ms);
  }
  return [...heard].flatMap(([id, heard_ms]) => {
    const moved = db.get('inventory_adjustments', id);
    return moved ? [{ ...moved, heard_ms }] : [];
  });
}
