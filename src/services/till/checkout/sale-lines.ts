/*
 * Turns one cart line into the payload a sale records for it: most fields are copied as they
 * stand, while subtotal, tax and partner price label are worked out by the cart's own helpers.
 */
import type { TaxSettings } from '#lib/trade/money/tax.ts';
import type { SaleLinePayload } from '#services/sales/payments/tenders/checkout-metadata.ts';
import type { CartItem, PartnerPricing } from '#state/cart-types.ts';
import { cartLinePartnerPriceLabel } from '../cart/line-view.ts';
import { cartLineTax, cartLineTotalCents } from '../cart/totals.ts';

/**
 * No store is read here, so the line, tax settings and partner pricing must belong to the same
 * sale; the caller sees to that.
 */
export function toSaleLine(line: CartItem, tax: TaxSettings, pricing: PartnerPricing | null): SaleLinePayload {
  const subtotal = cartLineTotalCents(line);
  const { taxAmount, components } = cartLineTax(line, tax);
  // Without a label the `price_book_label` key is left out of the metadata altogether.
  const label = cartLinePartnerPriceLabel(line, pricing);
  return {
    product_id: line.product_id,
    product_name: line.name,
    quantity: line.quantity,
    selected_quantity: line.selected_quantity,
    base_quantity: line.base_quantity,
    conversion_factor: line.conversion_factor,
    selected_uom_id: line.selected_uom_id,
    selected_uom_name: line.selected_uom_name,
    selected_uom_abbreviation: line.selected_uom_abbreviation,
    unit_price_cents: line.price_cents,
    subtotal_cents: subtotal,
    tax_cents: taxAmount,
    tax_exempt: line.tax_exempt,
    price_source: line.price_source,
    public_unit_price_cents: line.public_unit_price_cents,
    prior_unit_price_cents: line.prior_unit_price_cents,
    unit_cost_cents: line.unit_cost_cents,
    agreed_approver_user_id: line.agreed_approver_user_id,
    agreed_approved_at: line.agreed_approved_at,
    metadata: { tax_components: components, tax_exempt: line.tax_exempt, ...(label && { price_book_label: label }) },
  };
}
