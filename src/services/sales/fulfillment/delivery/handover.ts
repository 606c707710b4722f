// Tells an order, which has a way to go, from a sale that was handed over at the till.
import { HANDED_OVER } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { type FulfillmentMode, isDeliverLaterMode } from '../../delivery-fields.ts';

type Text = string | null | undefined;

export const isMarketplaceChannel = (channel: Text): boolean =>
  channel === 'marketplace_b2c' || channel === 'marketplace_b2b';

export function fulfillmentModeFromSource(saleOrMetadata: unknown): FulfillmentMode {
  const own = asRecord(saleOrMetadata);
  const source = asRecord(own.source);
  // The record's own fields come before those of its source, and snake case before camel case.
  // Only null and undefined fall through, so an empty string ends the search.
  const mode = own.fulfillment_mode ?? own.fulfillmentMode ?? source.fulfillment_mode ?? source.fulfillmentMode;
  return isDeliverLaterMode(mode) ? 'deliver_later' : 'take_now';
}

/**
 * All four conditions must hold. An expected delivery date alone makes the sale an order, even if
 * its status counts as handed over.
 */
export const isImmediateTillHandover = (sale: {
  saleChannel?: Text;
  fulfillmentMode?: Text;
  expectedDeliveryAt?: Text;
  fulfillmentStatus?: Text;
}): boolean =>
  !isMarketplaceChannel(sale.saleChannel) &&
  !isDeliverLaterMode(sale.fulfillmentMode) &&
  !firstText(sale.expectedDeliveryAt) &&
  HANDED_OVER.includes(sale.fulfillmentStatus);
