// What the lines of transactions, sales and orders have in common.
import { integer, NOW, real, text, time } from './declare.ts';

export const goods = {
  product_id: text.orNull,
  product_name: text.orNull, // name at the time of sale
  quantity: real.default(0), // in the chosen unit; negative on a return
  selected_quantity: real.orNull, // as chosen; empty = `quantity`
  base_quantity: real.orNull, // in stock units
  conversion_factor: real.default(1), // stock units per chosen unit
  selected_uom_id: text.orNull,
  selected_uom_name: text.orNull,
  selected_uom_abbreviation: text.orNull,
};

/** What a short pick decides. */
export const supply = {
  fulfilled_selected_quantity: real.orNull, // supplied, in the chosen unit; null until decided
  unavailable_selected_quantity: real.default(0), // short, in the chosen unit
  short_reason: text.orNull,
};

export const lineVersion = {
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.orNull,
  deleted_at: time.orNull,
};
