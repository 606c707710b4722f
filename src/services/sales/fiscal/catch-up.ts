// Fiscal documents are not in the feed: a device that was away when one changed has to ask.
import { attempt } from '#lib/attempt.ts';
import { isOnline } from '#platform/network.ts';
import { loadOpenFiscalEvents, upsertLocalFiscalEvent } from './events.ts';
import { refreshFiscalEventsForSale } from './fiscal-service.ts';
import { fetchFiscalInbox } from './inbox.ts';
import { isGhanaEvatOn } from './outlet-mode.ts';

/** Learns of the outlet's open documents, where the user may see them, and of the end of those it held as open. */
export async function catchUpFiscalEvents(storeId: string): Promise<void> {
  if (!(await isOnline()) || !(await isGhanaEvatOn(storeId))) return;
  const inbox = await attempt('[Fiscal] No inbox:', () => fetchFiscalInbox(storeId));
  const open = inbox ? [...inbox.needs_you, ...inbox.in_flight] : [];
  const openIds = new Set(open.map(({ id }) => id));
  const ended = (await loadOpenFiscalEvents(storeId)).filter(({ id }) => !openIds.has(id));
  for (const event of open.toReversed()) await upsertLocalFiscalEvent({ ...event, store_id: storeId });
  for (const saleId of new Set(ended.flatMap(({ sale_id }) => sale_id ?? [])))
    await refreshFiscalEventsForSale(storeId, saleId);
}
