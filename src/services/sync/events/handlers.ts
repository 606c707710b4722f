// Which handler hears which of the cloud's events. An event is written at once where that is safe, so that screens
// follow within a moment; a pull follows it either way.
import { createChain } from '#lib/async.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { invalidateBootstrapFreshness } from '#services/cloud/store-protocol.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { syncCycleEnded } from '../signals.ts';
import type { RealtimeEvent } from '../socket/events.ts';
import { socketService } from '../socket/socket-service.ts';
import { onBootstrapRequired, onCatchup } from './catch-up.ts';
import { onCreditUpdate, onCustomerUpdate } from './customer-events.ts';
import { onFiscalUpdate } from './fiscal-events.ts';
import { onInventoryUpdate, onProductDelete, onProductUpdate } from './goods-events.ts';
import { schedulePullAfterSocketEvent, TAG } from './handling.ts';
import { onOrderUpdate, onSaleUpdate, onTransactionCreated, onTransactionUpdated } from './sale-events.ts';

async function onSettingsUpdate({ id, changes }: JsonRecord): Promise<void> {
  const [storeId, { store_protocol_version, stock_authority }] = [firstText(id), asRecord(changes)];
  const needsDownload = store_protocol_version !== undefined || stock_authority !== undefined;
  if (storeId && needsDownload) await invalidateBootstrapFreshness(storeId);
}

const WRITTEN = {
  'product:update': onProductUpdate,
  'product:delete': onProductDelete,
  'inventory:update': onInventoryUpdate,
  'transaction:created': onTransactionCreated,
  'transaction:updated': onTransactionUpdated,
  'order:update': onOrderUpdate,
  'sale:update': onSaleUpdate,
  'customer:update': onCustomerUpdate,
  'credit:update': onCreditUpdate,
  'settings:update': onSettingsUpdate,
} satisfies Partial<Record<RealtimeEvent, unknown>>;

const ONLY_PULLED: RealtimeEvent[] = [
  'category:update',
  'catalog:update',
  'inventory:bulk_update',
  'transfer:update',
  'consignment:update',
  'sync:batch_complete',
  'field-plan:update',
  'duty:update',
  'products:bulk_create',
];

/** An owner who tidies the device list may remove a till that is in use. The cloud takes it in again when it syncs. */
function followRemoval(): void {
  let isRemoved = false;
  socketService.on('device:removed', () => {
    isRemoved = true;
    // The cloud's refusal of that cycle stops automatic syncs and tells the user why.
    requestSync();
  });
  syncCycleEnded.subscribe(({ result }) => {
    if (!isRemoved || !result.pullRan) return;
    isRemoved = false;
    void socketService.connect();
  });
}

let isInstalled = false;

export function initializeRealtimeSyncHandlers(): void {
  if (isInstalled) {
    console.info(`${TAG} Already initialized, skipping duplicate init`);
    return;
  }
  isInstalled = true;
  console.info(`${TAG} Initializing for web platform`);

  // Otherwise an event could be written between two parts of a catch-up, and be undone by the second.
  const inTurn = createChain();
  for (const event of Object.keys(WRITTEN) as (keyof typeof WRITTEN)[]) {
    socketService.on(event, (payload) =>
      inTurn(() => WRITTEN[event](payload)).finally(() => schedulePullAfterSocketEvent(event)),
    );
  }
  for (const event of ONLY_PULLED) {
    socketService.on(event, ({ id }) => {
      console.info(`${TAG} ${event}`, id ?? '');
      schedulePullAfterSocketEvent(event);
    });
  }
  // Out of turn: it asks the cloud, and no sale must wait for that.
  socketService.on('fiscal:update', (payload) =>
    onFiscalUpdate(payload).then(() => schedulePullAfterSocketEvent('fiscal:update')),
  );
  socketService.on('sync:catchup', (payload) => inTurn(() => onCatchup(payload)));
  socketService.on('sync:bootstrap_required', onBootstrapRequired);
  followRemoval();
}
