/*
 * Builds the metadata stored with a sale from the checkout's loose keys and the sale's typed
 * fields. Each fact is looked up in several places and the first usable text wins, with a default
 * where none is found. The visit id and delivery mode are settled first, as the channel and the
 * source of the goods depend on them.
 */
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { buildDeliverySourcePatch, isDeliverLaterMode } from '../delivery-fields.ts';
import type { LocalSaleInput } from './types.ts';

export type TransactionMetadata = JsonRecord & {
  visit_id: string | null;
  amountReceivedCents: number;
  changeDueCents: number;
  fulfillmentStatus: string;
  fulfillment_status: string;
  source: JsonRecord;
};

type Sale = Pick<
  LocalSaleInput,
  'metadata' | 'fulfillmentStatus' | 'visitId' | 'amountReceivedCents' | 'totalCents' | 'changeDueCents'
>;

/** The checkout's own keys, with what every sale must say about its tender, stage and source. */
export function buildTransactionMetadata(sale: Sale): TransactionMetadata {
  const given = sale.metadata ?? {};
  const source = asRecord(given.source);
  const stage = firstText(sale.fulfillmentStatus, given.fulfillmentStatus, given.fulfillment_status) ?? 'not_required';
  const visitId = firstText(sale.visitId, given.visit_id, source.visit_id);
  const deliverLater = isDeliverLaterMode(
    firstText(source.fulfillment_mode, source.fulfillmentMode, given.fulfillmentMode, given.fulfillment_mode),
  );
  // Goods sold on a visit and taken at once come from 'agent_bag', whatever type was given. With
  // later delivery that rule drops out and the given type counts, or else 'floor'.
  const sourceType = firstText(
    visitId && !deliverLater && 'agent_bag',
    ...[source, given].flatMap((fields) => [fields.fulfillment_source_type, fields.fulfillmentSourceType]),
  );
  const locationId = firstText(
    ...[given, source].flatMap((fields) => [fields.fulfillmentSourceLocationId, fields.fulfillment_source_location_id]),
  );
  // The computed keys follow the spread, so they replace what the checkout gave under the same
  // names. `??` keeps a received amount of 0; only a missing one becomes the total.
  return {
    ...given,
    visit_id: visitId,
    amountReceivedCents: sale.amountReceivedCents ?? sale.totalCents,
    changeDueCents: sale.changeDueCents ?? 0,
    fulfillmentStatus: stage,
    fulfillment_status: stage,
    source: {
      ...source,
      type: firstText(source.type) ?? 'pos',
      platform: 'pos',
      channel: visitId ? 'field' : (firstText(source.channel) ?? 'in_store'),
      visit_id: visitId,
      ...buildDeliverySourcePatch({
        fulfillmentMode: deliverLater ? 'deliver_later' : 'take_now',
        fulfillmentSourceType: sourceType ?? 'floor',
        fulfillmentSourceLocationId: locationId,
      }),
    },
  };
}
