/** The price of a product's base unit: the outlet's, else the unit's, else the product's. Without `storeIdExpr` no outlet has a say. */
export function localBaseUnitPriceSql({
  productAlias: p = 'p',
  storeIdExpr,
}: {
  productAlias?: string;
  storeIdExpr?: string;
} = {}): string {
  const outletPrice = `(SELECT sell_price_cents FROM store_product_sell_options spo_base
    WHERE spo_base.store_id = ${storeIdExpr} AND spo_base.product_id = ${p}.id AND spo_base.uom_id = ${p}.base_uom_id)`;
  const unitPrice = `(SELECT sell_price_cents FROM product_uom_stacks pus_base
    WHERE pus_base.product_id = ${p}.id AND pus_base.uom_id = ${p}.base_uom_id AND pus_base.deleted_at IS NULL)`;
  return `COALESCE(${storeIdExpr ? `${outletPrice}, ` : ''}${unitPrice}, ${p}.price_cents)`;
}
