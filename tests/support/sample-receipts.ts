/*
 * Gives a paid sale whose figures agree, for tests of receipts. The lines, 2.5 × 800 = 2000 and 2
 * × 65000 = 130000, add up to the total of 132000, which already holds the 22000 of tax. Cash of
 * 135000 leaves 3000 change. Changes replace top-level transaction fields whole and recompute
 * nothing, so a test that sets another total must also bring its own tax and `metadata` if these
 * are to agree.
 */
import type { ReceiptData } from '#services/printing/receipt/types.ts';

/** A cash sale with a short name, a long one, and a pack. */
export const cashReceipt = (sale: Partial<ReceiptData['transaction']> = {}): ReceiptData => ({
  store: { name: 'Adum Provisions', location: 'Market Road, Kumasi; market road', phone: '+233322012345' },
  transaction: {
    id: '7f3a9c21-5be0-4c11-9d2e-0a1b2c3d4e5f',
    transaction_date: '2025-01-05T23:07:00Z',
    cashier_name: 'Akosua',
    total_amount_cents: 132_000,
    tax_cents: 22_000,
    tax_breakdown: {
      components: [
        { code: 'vat', name: 'VAT', cents: 16_500 },
        { code: 'NHIL', cents: 5500 },
        { code: 'covid', name: 'COVID levy', cents: 0 },
      ],
    },
    payment_method: 'cash',
    status: 'completed',
    metadata: { amountReceived: 135_000, change: 3000 },
    ...sale,
  },
  items: [
    { product_name: 'Gari', quantity: 2.5, unit_price_cents: 800, subtotal_cents: 2000 },
    {
      product_name: 'Golden Harvest Long Grain Perfumed Jasmine Rice, 5 kg',
      quantity: 2,
      base_quantity: 8,
      conversion_factor: 4,
      selected_uom_abbreviation: 'bale',
      unit_price_cents: 65_000,
      subtotal_cents: 130_000,
    },
  ],
  receiptType: 'Sales Receipt',
  app: { name: 'Tavo POS', platform: 'Web' },
});

export const DRAWER_KICK = '\x1bp\x00\x19\xfa';
