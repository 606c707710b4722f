// Each outlet sorts its goods in its own way. Where it has not sorted a product, the label that this came with holds.

/** SQL: what the outlet chose for the product; '' is no label, null no choice. */
export const chosenLabelSql = (storeId: string, product = 'p'): string =>
  `(SELECT shelf_label_id FROM store_products WHERE store_id = ${storeId} AND product_id = ${product}.id)`;

/** SQL for the id of the label that the product stands under, from what the outlet `chose`. */
export const shelfLabelSql = (chosen: string, product = 'p'): string =>
  `nullif(coalesce(${chosen}, ${product}.shelf_label_id), '')`;
