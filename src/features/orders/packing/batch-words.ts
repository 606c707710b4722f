import { counted } from '#lib/quantity.ts';
import { firstText, statusWord } from '#lib/values.ts';
import type { FulfillmentBatch } from '#services/sales/fulfillment/stages/batch-rows.ts';
import type { Tone } from '#ui/index.ts';

export type ListedBatch = FulfillmentBatch & { order_count: number };

const STATUSES = new Map<string, [label: string, tone: Tone]>([
  ['processing', ['Processing', 'primary']],
  ['packing', ['Packing', 'warning']],
  ['packed', ['Packed', 'success']],
  ['closed', ['Closed', 'neutral']],
  ['cancelled', ['Cancelled', 'danger']],
]);

export const warehouseHref = (batchId: string) =>
  ({ pathname: '/warehouse-list-report', params: { batchId } }) as const;

export const formatWarehouseBatchStatus = (status: string): string =>
  STATUSES.get(statusWord(status))?.[0] ?? (statusWord(status) || 'Unknown');

export const warehouseBatchStatusBadgeTone = (status: string): Tone =>
  STATUSES.get(statusWord(status))?.[1] ?? 'neutral';

export const warehouseBatchMetaLine = (batch: ListedBatch): string =>
  `${counted(batch.order_count, 'order')} · ${firstText(batch.assigned_to_name, batch.assigned_to_username) ?? 'Assigned'}`;
