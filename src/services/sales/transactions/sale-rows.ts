// The rows of a new sale: the `transactions` row that is uploaded, and the `sales` row that lists read.
import type { NewRow, Row } from '#db/schema/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { paidWhenRungUp } from '#lib/trade/money/tender-at-till.ts';
import type { TransactionMetadata } from './metadata.ts';
import type { LocalSaleInput, LocalSaleLine } from './types.ts';

/**
 * Both rows of a sale spread these columns, so what they have in common cannot drift apart.
 * Optional values that are absent become null. `synced: 0` holds until the cloud's copy arrives,
 * and `requeueTransaction` relies on it.
 */
const sharedColumns = (sale: LocalSaleInput, metadata: TransactionMetadata) => ({
  id: sale.transactionId,
  store_id: sale.storeId,
  cashier_id: sale.cashierId ?? null,
  customer_id: sale.customerId ?? null,
  visit_id: metadata.visit_id,
  subtotal_cents: sale.subtotalCents,
  tax_cents: sale.taxCents,
  total_cents: sale.totalCents,
  payment_method: sale.paymentMethod,
  notes: sale.notes ?? null,
  partner_id: sale.partnerId ?? null,
  price_book_id: sale.priceBookId ?? null,
  synced: 0,
  version: 1,
  created_at: sale.createdAt,
  updated_at: sale.updatedAt,
  deleted_at: null,
});

/**
 * `total_amount_cents` repeats the `total_cents` of the shared columns, so a change of one needs
 * the other. The metadata is stored as text, and readers parse it again with `asRecord`.
 */
export const transactionRow = (sale: LocalSaleInput, metadata: TransactionMetadata): Row<'transactions'> => ({
  ...sharedColumns(sale, metadata),
  total_amount_cents: sale.totalCents,
  payment_status: sale.paymentStatus,
  outcome: null,
  payment_ref: sale.paymentRef ?? null,
  metadata: JSON.stringify(metadata),
  upload_intent: 1,
});

/** As the cloud will judge it. */
function moneyColumns(sale: LocalSaleInput, metadata: TransactionMetadata): Partial<Row<'sales'>> {
  const { totalCents: total_cents, paymentMethod: payment_method, paymentStatus: payment_status } = sale;
  const paid = paidWhenRungUp({ total_cents, payment_method, payment_status, metadata });
  // Without the buyer's payment no time of payment may be set, so the answer goes into the row as
  // it is.
  if (paid.buyer_payment_status !== 'paid') return paid;
  // Money taken at the till reaches the store at the same moment, so both times are that of the
  // sale, not of this call.
  return {
    ...paid,
    store_funds_status: 'received',
    buyer_paid_at: sale.createdAt,
    store_funds_received_at: sale.createdAt,
  };
}

/**
 * The shared columns are spread last and win over the money columns where both name one. The
 * sale's id is also its idempotency key, which `requeueTransaction` reads back to send the same
 * key again. In `source`, the fields of `metadata.source` win over those of the metadata around
 * it.
 */
export const salesRow = (sale: LocalSaleInput, metadata: TransactionMetadata): NewRow<'sales'> => ({
  ...moneyColumns(sale, metadata),
  ...sharedColumns(sale, metadata),
  discount_cents: sale.discountCents,
  currency: sale.currency,
  tax_breakdown: JSON.stringify(metadata.tax_breakdown ?? {}),
  fulfillment_status: metadata.fulfillmentStatus,
  lifecycle_status: sale.lifecycleStatus ?? (sale.skipInventoryDeduction ? 'open' : 'completed'),
  placed_at: sale.createdAt,
  idempotency_key: sale.transactionId,
  // Every list reads this column, so a cheque and its photo stay with the transaction.
  source: JSON.stringify({ ...metadata, ...metadata.source, cheque_details: undefined }),
  legacy_transaction_id: sale.transactionId,
});

/**
 * 2 cartons with a factor of 12 are 24. A `baseQuantity` that is given wins, even 0, while a
 * factor of 0 or none counts as 1. `planSaleStock` takes this number and `lineRow` stores it, so a
 * void can give back the same amount.
 */
export const baseQuantityOf = (line: LocalSaleLine): number =>
  line.baseQuantity ?? (line.selectedQuantity ?? line.quantity) * (line.conversionFactor || 1);

/**
 * A line without an id gets a new one on each call, so build its row once and reuse it.
 */
export const lineRow = (
  sale: Pick<LocalSaleInput, 'transactionId' | 'createdAt' | 'updatedAt'>,
  line: LocalSaleLine,
): Row<'transaction_items'> => ({
  id: line.id ?? newSyncUuid(),
  transaction_id: sale.transactionId,
  product_id: line.productId,
  product_name: line.productName,
  quantity: line.quantity,
  selected_quantity: line.selectedQuantity ?? line.quantity,
  base_quantity: baseQuantityOf(line),
  conversion_factor: line.conversionFactor || 1,
  selected_uom_id: line.selectedUomId ?? null,
  selected_uom_name: line.selectedUomName ?? null,
  selected_uom_abbreviation: line.selectedUomAbbreviation ?? null,
  unit_price_cents: line.unitPriceCents,
  subtotal_cents: line.subtotalCents,
  tax_cents: line.taxCents ?? 0,
  price_source: line.priceSource ?? null,
  public_unit_price_cents: line.publicUnitPriceCents ?? null,
  prior_unit_price_cents: line.priorUnitPriceCents ?? null,
  unit_cost_cents: line.unitCostCents ?? null,
  agreed_approver_user_id: line.agreedApproverUserId ?? null,
  agreed_approved_at: line.agreedApprovedAt ?? null,
  metadata: line.metadata ? JSON.stringify(line.metadata) : null,
  version: 1,
  created_at: sale.createdAt,
  updated_at: sale.updatedAt,
  deleted_at: null,
});
