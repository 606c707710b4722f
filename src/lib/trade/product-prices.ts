// What follows from a product's own fields. Till and cloud ask here whenever one of those was changed, by whomever.

/** What the base unit repeats of its product. Tills charge by the unit. */
export const baseUnitOf = (product: { price_cents: number }) => ({
  conversion_factor: 1,
  sell_price_cents: product.price_cents,
});
