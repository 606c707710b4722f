// Operations as a till sends them, for tests of the cloud.

import { newSyncUuid } from '#lib/ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import type { JsonRecord } from '#lib/values.ts';
import { DEMO_OUTLETS, demoCustomerId, demoProductId } from '../demo/business.ts';

const store_id = DEMO_OUTLETS.adum.id;

export const RICE = demoProductId('NP-101');
const RICE_CENTS = 3200;

export const AKUA = { customer_id: demoCustomerId('akua') };

/** Makes an order of a sale. */
export const LATER = { metadata: { fulfillmentMode: 'deliver_later' } };
export const AT_DOOR = { ...LATER, payment_method: 'cod', payment_status: 'pending' };

export const operation = (entity_type: string, payload: JsonRecord, kind = 'create') => ({
  id: newSyncUuid(),
  entity_type,
  operation: kind,
  payload: { id: newSyncUuid(), store_id, ...payload },
});

/** Bags of rice, paid in cash unless `more` says otherwise. */
export function sale(id: string, bags = 1, more: JsonRecord = {}) {
  const total_cents = bags * RICE_CENTS;
  const transaction = { id, store_id, total_cents, payment_method: 'cash', payment_status: 'completed', ...more };
  const items = [
    { id: `${id}-line`, product_id: RICE, quantity: bags, unit_price_cents: RICE_CENTS, subtotal_cents: total_cents },
  ];
  return {
    id: newSyncUuid(),
    entity_type: 'transactions',
    entity_id: `${transaction.store_id}:${id}`,
    payload: { transaction, items },
  };
}

export const saleOnAccount = (id: string, bags: number, more: JsonRecord = {}) =>
  sale(id, bags, {
    payment_method: 'on_account',
    payment_status: 'pending',
    ...AKUA,
    ...more,
  });

/** A later row of a sale. */
export const change = (id: string, payload: JsonRecord) => operation('sales', { id, ...payload }, 'update');

export const delivered = (id: string, metadata: JsonRecord = {}) =>
  change(id, { fulfillment_status: 'delivered', metadata });

/** What a void says of the money that it gave back. `refundedCents`: what had gone back before. */
export const voided = (at: string, refundedBy: JsonRecord, refundedCents = 0) => ({
  payment_status: 'cancelled',
  metadata: { void: { at, refundedCents, refundedBy } },
});

export const returnOf = (
  saleId: string,
  bags: number,
  { id = newSyncUuid(), ...more }: JsonRecord & { id?: string } = {},
) => sale(id, -bags, { payment_ref: saleId, metadata: { type: 'return' }, ...more });

/** The refund for goods that were missing as the order was packed. */
export const shortRefundOf = (saleId: string, bags: number, more: JsonRecord = {}) =>
  returnOf(saleId, bags, { id: shortRefundIdForSale(saleId), ...more });

export const movement = (quantity_change: number, more: JsonRecord = {}) =>
  operation(
    'inventory',
    {
      adjustment_id: newSyncUuid(),
      adjustment_type: 'sale',
      product_id: RICE,
      quantity_change,
      quantity_after: 999,
      ...more,
    },
    'upsert',
  );

/** Goods that leave for a sale. */
export const ofSale = (saleId: string, quantity: number, more: JsonRecord = {}) =>
  movement(quantity, { reference_type: 'sale', reference_id: saleId, ...more });

export const ledgerRow = (type: string, amount_cents: number, more: JsonRecord = {}) =>
  operation('credit_transactions', { ...AKUA, type, amount_cents, ...more });

export const allocation = (
  credit_transaction_id: string,
  sale_id: string,
  amount_cents: number,
  more: JsonRecord = {},
) =>
  operation('payment_allocations', {
    ...AKUA,
    credit_transaction_id,
    sale_id,
    amount_cents,
    ...more,
  });
