// What a shared till sends all day for colleagues who have signed out there, and what brings whoever sends it nothing. Of all else
// in their name they read: whoever sees what waits there can write more of it.

import { isBeyondSale } from '#lib/trade/money/ledger-cause.ts';
import { CARD_PAYMENT_NOTES } from '#lib/trade/money/ledger-notes.ts';
import { IN_CASH } from '#lib/trade/money/payment-methods.ts';
import { COD_DELIVERY_OVERRIDE_METADATA_KEY } from '#lib/trade/orders/unpaid-handover.ts';
import { asRecord, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import type { Row } from '../../core/tables.ts';
import { isOnVisit } from '../../field/awaited-visits.ts';
import type { Actor } from '../../members/access.ts';
import { linesOf } from '../../sales/lines.ts';
import {
  type AuthoredOperation,
  mayDo,
  type NeededRight,
  RECORD_SALES,
  rowIdOf,
  SALE_RIGHTS,
  sentRowOf,
} from './operation.ts';

/** What only some may say stands beside what everybody who sells may. */
const DECIDED = [
  ...['decidedRefund', 'paidTwice', 'void', COD_DELIVERY_OVERRIDE_METADATA_KEY],
  ...['credit_limit_cents', 'payment_terms_days'],
];

export const isDecision = (authored: AuthoredOperation): boolean => {
  const sent = sentRowOf(authored);
  return [sent, asRecord(sent.metadata)].some((said) => DECIDED.some((name) => said[name]));
};

/** Too cheap by what its till could know. */
const isCheap = (cloud: Cloud, { id, price_source }: Row<'transaction_items'>): boolean =>
  price_source === 'agreed' || cloud.db.get('unapproved_prices', id)?.is_old === 0;

/** Paid at once, at the usual price: no coupon's, and no partner's. */
function isCounterSale(cloud: Cloud, id: string): boolean {
  const sale = cloud.db.get('transactions', id);
  if (!sale || isOnVisit(cloud, sale)) return false;
  const isPaid = cloud.db.get('sale_tenders', id)?.account_cents === 0;
  const isOfPartner = sale.price_book_id !== null || Boolean(cloud.db.get('sales', id)?.discount_cents);
  return isPaid && !isOfPartner && !linesOf(cloud, id).some((line) => isCheap(cloud, line));
}

const OF_NOTE = ['id', 'store_id', 'payment_status', 'updated_at', 'version'];

/** It goes beside a payment. Where none has come, the sale is owed. */
const isNoteOfPayment = (cloud: Cloud, id: string, sent: JsonRecord): boolean =>
  Object.keys(sent).every((name) => sent[name] == null || OF_NOTE.includes(name)) &&
  !cloud.db.get('sale_tenders', id)?.debts_due_at;

/** Also what a customer gave beyond a sale. */
function isCashPayment(cloud: Cloud, id: string): boolean {
  const entry = cloud.db.get('credit_transactions', id);
  if (entry?.type !== 'payment' || isOnVisit(cloud, entry)) return false;
  // Of an earlier till's only its order tells whether a card has paid it, which somebody may say later.
  if (entry.tender === null && entry.notes === CARD_PAYMENT_NOTES) return false;
  return IN_CASH.includes(entry.tender ?? 'cash') && (entry.cause === null || isBeyondSale(entry));
}

type Judge = (cloud: Cloud, id: string, sent: JsonRecord, needed: NeededRight | null) => boolean;

/** By kind of row, as it stands once it is saved. */
const EVERYDAY: Record<string, Judge> = {
  transactions: (cloud, id, sent, needed) =>
    needed === RECORD_SALES ? isCounterSale(cloud, id) : isNoteOfPayment(cloud, id, sent),
  credit_transactions: isCashPayment,
  // What they may owe is no part of a new entry, and whoever was here already may have another address by it.
  customers: ({ edited }) => edited.length === 0,
  // Goods that leave for an order which doesn't are asked for, and then it is told who has sent that.
  inventory: () => true,
  // Of the beginning their rep reads.
  agent_visits: (cloud, id) => cloud.db.get('agent_visits', id)?.deleted_at === null,
  agent_duty_sessions: (cloud, id) => cloud.db.get('agent_duty_sessions', id)?.deleted_at === null,
};

/** Nothing that takes more than the right to sell, or that `sender` may not do, nor what others read about. */
export function isEveryday(authored: AuthoredOperation, sender: Actor, needed: NeededRight | null): boolean {
  const { cloud, worker, entityType, found } = authored;
  const isOfSelling = !needed || SALE_RIGHTS.some((right) => needed.includes(right));
  if (!isOfSelling || (needed && !mayDo({ ...authored, actor: sender }, needed))) return false;
  // A note of a payment may have brought that itself.
  const isMoney = found.has('spentCredit') || found.has('payment');
  if (isDecision(authored) || isMoney || cloud.toldOf.has(worker.userId)) return false;
  const sent = sentRowOf(authored);
  return EVERYDAY[entityType]?.(cloud, rowIdOf({ ...authored, payload: sent }), sent, needed) ?? false;
}
