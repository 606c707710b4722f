// Fiscal documents are not in the feed: a device that was away when one changed has to ask.
import * as v from 'valibot';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { isEqual } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { type FiscalEvent, fiscalEventSchema, loadOpenFiscalEvents, upsertLocalFiscalEvents } from './events.ts';
import { refreshFiscalEventsForSale, tellOfPrints } from './fiscal-service.ts';
import { fetchFiscalInbox } from './inbox.ts';
import { isGhanaEvatOn } from './outlet-mode.ts';

/** Learns of the outlet's open documents, where the user may see them, and of the end of those it held as open. */
export async function catchUpFiscalEvents(storeId: string, db?: LocalDb): Promise<void> {
  if (!(await isOnline()) || !(await isGhanaEvatOn(storeId, undefined, db))) return;
  const inbox = await attempt('[Fiscal] No inbox:', () => fetchFiscalInbox(storeId));
  const listed = inbox ? [...inbox.needs_you, ...inbox.in_flight] : [];
  const open = listed.map((event) => v.parse(fiscalEventSchema, { ...event, store_id: storeId }));
  const known = await loadOpenFiscalEvents(storeId, db);
  const held = new Map(known.map((event) => [event.id, event]));
  // A sale would wait for the disk behind each write.
  const isNews = (event: FiscalEvent, own?: FiscalEvent) =>
    !isEqual({ ...event, reprinted_at: event.reprinted_at ?? own?.reprinted_at ?? null }, own);
  await upsertLocalFiscalEvents(open.filter((event) => isNews(event, held.get(event.id))).toReversed(), db);
  await tellOfPrints(open, known, db);
  for (const { id } of open) held.delete(id);
  for (const saleId of new Set([...held.values()].flatMap(({ sale_id }) => sale_id ?? [])))
    await refreshFiscalEventsForSale(storeId, saleId, db);
}
