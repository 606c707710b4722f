import { createChain } from '#lib/async.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { upsertLocalFiscalEvent } from '#services/sales/fiscal/events.ts';
import { refreshFiscalEventsForSale } from '#services/sales/fiscal/fiscal-service.ts';
import { socketService } from '../socket/socket-service.ts';
import { announce, TAG } from './handling.ts';

/** A day's backlog is stamped in one burst, and the push of the rest would stand in line behind all their requests. */
const inTurn = createChain();

/** Written during a cycle too: the feed does not carry fiscal documents. */
export async function onFiscalUpdate(event: JsonRecord): Promise<void> {
  const { id, status, doc_type, mode, reprint_needed } = event;
  const [store_id, sale_id] = [firstText(event.store_id, socketService.getStoreId()), firstText(event.sale_id)];
  try {
    if (store_id && sale_id) await inTurn(() => refreshFiscalEventsForSale(store_id, sale_id));
    else if (id && status) {
      // What the event leaves out keeps its stored value, or takes the column's default in a new row.
      await upsertLocalFiscalEvent({
        id,
        store_id,
        sale_id: sale_id ?? undefined,
        status,
        doc_type,
        mode,
        reprint_needed,
      });
    }
    announce('fiscal:update', ['fiscal_events']);
  } catch (error) {
    console.warn(`${TAG} fiscal:update apply failed`, error);
  }
}
