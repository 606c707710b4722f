// What came into escrow and what was sent out of it. Both lists are worked out from the charges and the payouts.

import { sumBy } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { displayName } from '../members/members.ts';
import { escrowHistoryCalls } from './calls.ts';
import { listSentBack } from './escrow-routes.ts';
import { itemsOf } from './holds.ts';

type Store = Row<'stores'>;

/**
 * Keyed by the payout's kind and read only for a paid payout. A kind with no entry here would show
 * as payout_processing even once paid, so a new kind needs a line of its own.
 */
const PAID_EVENTS: Record<string, string> = {
  batch: 'payout_batch_paid',
  goods: 'payout_released',
  collect: 'collect_payout_paid',
};

/**
 * With no actor both fields come out null, and no name is looked up.
 */
const actorFields = (cloud: Cloud, actor_id: string | null) => ({
  actor_id,
  actor_name: actor_id && displayName(cloud, actor_id),
});

/**
 * The amount is added up from the payout's items, not read from its own amount_cents, and each
 * item takes on the payout's status and the store's currency. A batch can hold several sales and
 * payments, so it names neither a sale_id nor a payment_ref; the other kinds take theirs from the
 * first item.
 */
function transferOf(cloud: Cloud, { currency_code: currency }: Store, payout: Row<'payouts'>) {
  const { id, kind, status, destination, created_at } = payout;
  const items = itemsOf(payout).map(({ type, id, amount_cents }) => ({ type, id, amount_cents, currency, status }));
  return {
    id,
    kind,
    status,
    destination,
    created_at,
    currency,
    items,
    ...actorFields(cloud, payout.actor_id),
    amount_cents: sumBy(items, (item) => Number(item.amount_cents)),
    sale_id: kind === 'goods' ? items[0]?.id : null,
    payment_ref: kind === 'collect' ? items[0]?.id : null,
    provider_reference: status === 'queued' ? null : `PO-${id.slice(0, 8).toUpperCase()}`,
    provider_error: status === 'failed' ? 'The wallet did not accept the transfer.' : null,
    item_count: items.length,
  };
}

/**
 * A payout is one row that changes in place, so its history is rebuilt from its present state: one
 * event while it is queued, two after that. The status is part of each event's id, which keeps the
 * two apart.
 */
function payoutEvents(cloud: Cloud, store: Store, payout: Row<'payouts'>) {
  const transfer = transferOf(cloud, store, payout);
  const { id, status, destination } = payout;
  const summary = destination && `To ${destination}`;
  const queued = { ...transfer, id: `${id}:queued`, event_type: 'payout_queued', summary, provider_error: null };
  if (status === 'queued') return [queued];
  // The inner table is looked up by status. A payout that is neither paid nor failed, such as one
  // in processing, finds nothing there and becomes payout_processing.
  const event_type = { paid: PAID_EVENTS[payout.kind], failed: 'payout_failed' }[status] ?? 'payout_processing';
  const created_at = payout.moved_at ?? payout.created_at;
  // The null actor is spread after the transfer and so replaces whoever asked for the payout, who
  // is named on the queued event alone.
  return [queued, { ...transfer, ...actorFields(cloud, null), id: `${id}:${status}`, event_type, summary, created_at }];
}

/** What came in, and what went back to the buyer. */
function buyerEvents(cloud: Cloud, { id: store_id }: Store) {
  // A wallet charge for only part of a sale is created with neither a sale nor a customer, and is
  // left out here.
  const charges = cloud.db
    .where('charges', { store_id, method: 'mobile_money', status: 'success' })
    .filter(({ sale_id, customer_id }) => sale_id || customer_id);
  // Payments without a sale all share the key null. Where a sale has several charges the last one
  // wins, and its refunds name that one as payment_ref.
  const charged = new Map(charges.map(({ id, sale_id }) => [sale_id, id]));
  // Orders whose sale already has a wallet charge are skipped, or the same hold would be opened
  // twice in the list. A null escrow_status counts as not_applicable.
  const orders = cloud.db
    .where('orders', { store_id })
    .filter(
      ({ id, escrow_status }) =>
        !charged.has(id) && !['not_applicable', 'awaiting_payment'].includes(escrow_status ?? 'not_applicable'),
    );
  // Refunds are listed for whatever went back through a provider, so they are narrowed to the
  // sales whose money appears in this list.
  const held = new Set([...charged.keys(), ...orders.map(({ id }) => id)]);
  const refunds = listSentBack(cloud, store_id).filter(({ sale_id }) => held.has(sale_id));
  return [
    ...refunds.map(({ id, sale_id, amount_cents, created_at, made_by }) => ({
      id,
      sale_id,
      amount_cents,
      created_at,
      payment_ref: charged.get(sale_id),
      kind: 'goods',
      event_type: 'refund_made',
      ...actorFields(cloud, made_by),
    })),
    ...charges.map(({ id, sale_id, amount_cents, created_at, user_id }) => ({
      id,
      sale_id,
      amount_cents,
      created_at,
      payment_ref: id,
      ...actorFields(cloud, user_id),
      ...(sale_id
        ? { kind: 'goods', event_type: 'escrow_opened', summary: 'Hold opened' }
        : { kind: 'collect', event_type: 'collect_hold_opened', summary: 'Payment received' }),
    })),
    ...orders.map((order) => ({
      id: order.id,
      sale_id: order.id,
      kind: 'goods',
      event_type: 'escrow_opened',
      summary: 'Marketplace order',
      amount_cents: order.marketplace_net_payout_cents ?? order.total_cents,
      created_at: order.payment_confirmed_at ?? order.created_at,
    })),
  ];
}

/**
 * Wraps a source of rows into a handler. Both bounds are inclusive and compared as text; a missing
 * start becomes the empty string, which no text sorts below.
 */
const history = (rowsOf: (cloud: Cloud, store: Store) => { created_at: string }[]) => (call: WorkCall) => {
  const { store } = call.actor;
  const { start, end } = call.query;
  // Sorting upwards and then reversing also turns round rows with equal times. A payout without
  // moved_at gives its two events the same time, and the later step still comes out above the
  // queued one.
  const items = rowsOf(call.cloud, store)
    .filter(({ created_at }) => created_at >= (start ?? '') && (!end || created_at <= end))
    .sort((a, b) => a.created_at.localeCompare(b.created_at))
    .reverse();
  return { items };
};

export const escrowHistoryRoutes = described(escrowHistoryCalls, {
  'GET /payments/escrow/transfers': atOutlet(
    ['payments:view_history', 'payments:payout'],
    history((cloud, store) =>
      cloud.db.where('payouts', { store_id: store.id }).map((payout) => transferOf(cloud, store, payout)),
    ),
  ),

  'GET /payments/escrow/activity': atOutlet(
    ['payments:view_history', 'payments:payout'],
    history((cloud, store) => [
      ...buyerEvents(cloud, store),
      ...cloud.db.where('payouts', { store_id: store.id }).flatMap((payout) => payoutEvents(cloud, store, payout)),
    ]),
  ),
});
