/*
 * Picks the day's first free invoice number by reading the consignment reasons recorded locally
 * since midnight and counting upwards.
 */
import { withLocalDb } from '#db/connection.ts';
import type { LocalDb } from '#db/types.ts';
import { nowMs, toIso } from '#lib/time.ts';
import { defaultInvoiceRef } from './receive-lines.ts';

const USED_SQL = `
  SELECT DISTINCT reason FROM inventory_adjustments
  WHERE created_at >= ? AND reference_type = 'consignment' AND reason LIKE ?`;

/** The day's number for a delivery without a waybill: "INV-20261227", then "INV-20261227-2". */
export async function readNextInvoiceRef(db?: LocalDb): Promise<string> {
  const today = defaultInvoiceRef();
  const midnight = new Date(nowMs()).setHours(0, 0, 0, 0);
  const note = `Consignment ${today}`;
  const rows = await withLocalDb((db) => db.all<{ reason: string }>(USED_SQL, [toIso(midnight), `${note}%`]), db);
  const used = new Set(rows.map(({ reason }) => reason));
  if (!used.has(note)) return today;
  // The plain number stands for the first delivery, so counting starts at 2. With the plain one,
  // -2 and -4 used, the loop stops at 3.
  let number = 2;
  while (used.has(`${note}-${number}`)) number += 1;
  return `${today}-${number}`;
}
