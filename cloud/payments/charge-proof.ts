// Says that a provider has brought the money of a sale, or of a payment on an account. A cloud that was set back to a backup
// has lost the charge, and gets those rows again from a till: only this tells them from money that stayed in a pocket.

import { seededUuid } from '#lib/seeded-ids.ts';
import { BY_PROVIDER, normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { create } from '../core/rows.ts';
import { sameSecret, signature } from '../core/signing.ts';
import type { Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';

type Charged = Pick<Row<'charges'>, 'id' | 'store_id' | 'method' | 'amount_cents'>;

/** Devices choose the ids of sales: one that holds a comma must not pass for the parts of another charge. */
const signed = (cloud: Cloud, { id, store_id, method, amount_cents }: Charged, paidFor: string): string =>
  signature(cloud, 'charge', [id, store_id, method, amount_cents, paidFor].map(encodeURIComponent).join());

/** Only for a charge that has succeeded. Where the till makes the sale, nothing but who asked for the money is known. */
export const chargeProof = (cloud: Cloud, charge: Row<'charges'>): string =>
  `${charge.amount_cents}.${signed(cloud, charge, charge.sale_id ?? charge.user_id)}`;

/** No device can work out such an id, so one that comes from there was given here. */
export const accountPaymentId = (cloud: Cloud, charge: Charged, customerId: string): string =>
  seededUuid(signed(cloud, charge, customerId));

/** Call before a sale that comes from a till is judged. */
export function restoreCharge(cloud: Cloud, { store, userId }: Actor, saleId: string, sent: JsonRecord): void {
  const id = firstText(sent.payment_ref);
  const method = normalizePaymentMethod(firstText(sent.payment_method));
  const [amount, proof] = (firstText(asRecord(sent.metadata).charge_proof) ?? '').split('.');
  if (!id || !proof || !BY_PROVIDER.includes(method) || cloud.db.get('charges', id)) return;
  const charge = { id, store_id: store.id, method, amount_cents: Number(amount) };
  const paidFor = [saleId, userId].find((each) => sameSecret(signed(cloud, charge, each), proof));
  if (!paidFor) return;
  const sale_id = paidFor === saleId ? saleId : null;
  const customer_id = firstText(sent.customer_id);
  create(cloud, 'charges', {
    ...charge,
    user_id: userId,
    sale_id,
    customer_id,
    status: 'success',
    checkout: {},
    due_ms: 0,
  });
}
