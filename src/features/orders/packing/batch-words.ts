/*
 * Gives warehouse batches their wording: status label, badge tone, summary line and the link to
 * their screen.
 */
import type { WordOf } from '#db/schema/index.ts';
import { counted } from '#lib/quantity.ts';
import { firstText, statusWord } from '#lib/values.ts';
import type { FulfillmentBatch } from '#services/sales/fulfillment/stages/batch-rows.ts';
import type { Tone } from '#ui/index.ts';

export type ListedBatch = FulfillmentBatch & { order_count: number };

/**
 * Keyed by the schema's own status type, so a status added there fails to compile until it has a
 * label and a tone.
 */
const STATUSES: Record<WordOf<'fulfillment_batches', 'status'>, [label: string, tone: Tone]> = {
  processing: ['Processing', 'primary'],
  packing: ['Packing', 'warning'],
  packed: ['Packed', 'success'],
  closed: ['Closed', 'neutral'],
  cancelled: ['Cancelled', 'danger'],
};

/**
 * A map accepts a plain string as key, which is what the two lookups below receive.
 */
const known = new Map(Object.entries(STATUSES));

export const warehouseHref = (batchId: string) =>
  ({ pathname: '/warehouse-list-report', params: { batchId } }) as const;

/**
 * An unlisted status is shown as its own word, and a blank one as 'Unknown'.
 */
export const formatWarehouseBatchStatus = (status: string): string =>
  known.get(statusWord(status))?.[0] ?? (statusWord(status) || 'Unknown');

export const warehouseBatchStatusBadgeTone = (status: string): Tone => known.get(statusWord(status))?.[1] ?? 'neutral';

/**
 * A batch without a usable name or username reads 'Assigned' after its order count.
 */
export const warehouseBatchMetaLine = (batch: ListedBatch): string =>
  `${counted(batch.order_count, 'order')} · ${firstText(batch.assigned_to_name, batch.assigned_to_username) ?? 'Assigned'}`;
