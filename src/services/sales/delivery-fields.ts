// How a sale is handed over. Its JSON holds each of these fields in both spellings, because the cloud reads both.
import { asRecord, firstText, statusWord } from '#lib/values.ts';

export type FulfillmentMode = 'take_now' | 'deliver_later';

type DeliveryChoice = {
  fulfillmentMode?: string | null;
  /** "floor", "warehouse", or "agent_bag" for a sales rep's van. */
  fulfillmentSourceType?: string | null;
  /**
   * Null and undefined differ here: null clears the stored location, undefined leaves it alone.
   */
  fulfillmentSourceLocationId?: string | null;
  expectedDeliveryAt?: string | null;
};

export type DeliverySourcePatch = DeliveryChoice & {
  fulfillment_mode?: string;
  fulfillment_source_type?: string;
  fulfillment_source_location_id?: string | null;
  expected_delivery_at?: string;
};

/**
 * What reading yields, narrower than what can be written: each source type other than "warehouse"
 * comes out as "floor", "agent_bag" included.
 */
interface DeliveryFields {
  fulfillment_mode: FulfillmentMode;
  fulfillment_source_type: 'floor' | 'warehouse';
  fulfillment_source_location_id: string | null;
  stock_captured_at: string | null;
}

export const isDeliverLaterMode = (mode: unknown): boolean => statusWord(mode) === 'deliver_later';

export function resolveFulfillmentForSale(sale: { fulfillmentMode?: string | null; walkIn?: boolean }) {
  // Goods that leave later keep the sale open, and `skipInventory` tells the caller not to take
  // stock yet. This wins over `walkIn`.
  if (isDeliverLaterMode(sale.fulfillmentMode)) {
    return { fulfillmentStatus: 'placed', lifecycleStatus: 'open', skipInventory: true } as const;
  }
  const fulfillmentStatus = sale.walkIn ? 'delivered' : 'not_required';
  return { fulfillmentStatus, lifecycleStatus: 'completed', skipInventory: false } as const;
}

/** A location of null is written, to clear the stored one; the other fields only when they hold something. */
export function buildDeliverySourcePatch(choice: DeliveryChoice): DeliverySourcePatch {
  const { fulfillmentMode, fulfillmentSourceType, fulfillmentSourceLocationId, expectedDeliveryAt } = choice;
  // Spreading a falsy value adds no keys. A mode of "deliver_later" with a location of null gives
  // four keys, two for each field, and nothing about source type or date.
  return {
    ...(fulfillmentMode && { fulfillmentMode, fulfillment_mode: fulfillmentMode }),
    ...(fulfillmentSourceType && { fulfillmentSourceType, fulfillment_source_type: fulfillmentSourceType }),
    ...(fulfillmentSourceLocationId !== undefined && {
      fulfillmentSourceLocationId,
      fulfillment_source_location_id: fulfillmentSourceLocationId,
    }),
    ...(expectedDeliveryAt && { expectedDeliveryAt, expected_delivery_at: expectedDeliveryAt }),
  };
}

export function readDeliveryFieldsFromSource(saleOrSource: unknown): DeliveryFields {
  const own = asRecord(saleOrSource);
  // The record's own fields come last and win over those of its nested `source`, even where its
  // own value is null.
  const fields = { ...asRecord(own.source), ...own };
  const fromWarehouse = statusWord(fields.fulfillment_source_type, fields.fulfillmentSourceType) === 'warehouse';
  // The second spelling is consulted only if the first is null or missing. Whatever is not
  // "deliver_later" reads as "take_now", so an empty record gives a sale from the floor.
  return {
    fulfillment_mode: isDeliverLaterMode(fields.fulfillment_mode ?? fields.fulfillmentMode)
      ? 'deliver_later'
      : 'take_now',
    fulfillment_source_type: fromWarehouse ? 'warehouse' : 'floor',
    fulfillment_source_location_id: firstText(
      fields.fulfillment_source_location_id,
      fields.fulfillmentSourceLocationId,
    ),
    stock_captured_at: firstText(fields.stock_captured_at, fields.stockCapturedAt),
  };
}
