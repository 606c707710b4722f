import * as v from 'valibot';
import { numericOrNull, textOrNull } from '../cloud/reply.ts';

/** What a line of a consignment and a line of a transfer have in common. */
export const SHIPMENT_LINE = {
  product_id: v.string(),
  product_name: textOrNull,
  sku: textOrNull,
  uom_id: textOrNull,
  uom_name: textOrNull,
  base_quantity: numericOrNull,
};

export const Cancelled = v.looseObject({ id: v.string(), status: v.literal('cancelled') });
