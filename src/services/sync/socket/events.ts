/** What the cloud tells its tills. All of it is a hint: the change feed carries the same rows. */
export const RELAYED_EVENTS = [
  'device:connected',
  'device:disconnected',
  'sync:bootstrap_required',
  'sync:batch_complete',
  'product:update',
  'product:delete',
  'products:bulk_create',
  'inventory:update',
  'inventory:bulk_update',
  'transfer:update',
  'consignment:update',
  'transaction:created',
  'transaction:updated',
  'customer:update',
  'credit:update',
  'order:update',
  'sale:update',
  'fiscal:update',
  'settings:update',
  'category:update',
  'catalog:update',
  'field-plan:update',
  'duty:update',
] as const;

/** `connected`: what was told before that has been missed. */
export type RealtimeEvent = (typeof RELAYED_EVENTS)[number] | 'connected' | 'device:removed' | 'sync:catchup';
