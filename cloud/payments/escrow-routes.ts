// Wallet and marketplace money is held until the outlet pays it out. What is held is what came in, less the refunds and
// the payouts that have not failed.

import { newSyncUuid } from '#lib/ids.ts';
import { parseTimeMs } from '#lib/time.ts';
import { asRecord, asRecords, firstNumber, firstText, sumBy } from '#lib/values.ts';
import { described } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { requireOneOf, requirePhone, requireText } from '../core/input.ts';
import { conflict, invalid, Refusal } from '../core/refusal.ts';
import { create, save, survivorId } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import type { Actor } from '../members/access.ts';
import { atOutlet, type WorkCall } from '../members/entries.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { tellOf } from '../messages/send.ts';
import { refreshSale } from '../sales/sale-state.ts';
import { escrowCalls } from './calls.ts';
import { itemsOf, livePayoutsOf, payoutsOf, sentBackOfCollect } from './holds.ts';

type Payout = Row<'payouts'>;

/** By the payout's status: the escrow's, and that of the sale's funds. */
const STANDING: Record<string, [escrow: string, funds: string]> = {
  held: ['held_in_escrow', 'in_escrow'],
  paid: ['released', 'received'],
  failed: ['release_failed', 'failed_payout'],
};

/**
 * Statuses missing from the table, such as queued and processing, read as release_queued and
 * payout_queued.
 */
function standingOf(payout_status: string) {
  const [escrow_status, store_funds_status] = STANDING[payout_status] ?? ['release_queued', 'payout_queued'];
  return { payout_status, escrow_status, store_funds_status };
}

/**
 * A null sale_id is a real choice here: it picks the payments that belong to no sale.
 */
const walletPayments = (cloud: Cloud, store_id: string, sale_id: string | null) =>
  cloud.db.where('charges', { store_id, sale_id, method: 'mobile_money', status: 'success' });

/** What went back the way it came, with a return or a void. */
const SENT_BACK = `SELECT sale_id || ' ' || part AS id, sale_id, at AS created_at, 0 - cents AS amount_cents, made_by
  FROM money_movements WHERE store_id = ? AND place = 'provider' AND kind IN ('refund', 'void')`;

/**
 * Amounts are positive here, as the query turns the sign round: a movement of -500 cents is 500
 * sent back.
 */
interface SentBack {
  id: string;
  sale_id: string;
  created_at: string;
  amount_cents: number;
  made_by: string | null;
}

export const listSentBack = (cloud: Cloud, storeId: string): SentBack[] => cloud.db.all(SENT_BACK, storeId);

/**
 * The extra condition is glued to the end of SENT_BACK, so that query has to end inside its WHERE
 * clause. An ORDER BY added there would break this one.
 */
const sentBackCents = (cloud: Cloud, storeId: string, saleId: string): number =>
  sumBy(cloud.db.all<SentBack>(`${SENT_BACK} AND sale_id = ?`, storeId, saleId), (refund) => refund.amount_cents);

/**
 * What came in less what went back, before any payouts are taken off. The type comes from the
 * request, and everything other than 'collect' is handled as a sale. An id that is not found in
 * this store gives 0.
 */
function collectedCents(cloud: Cloud, store_id: string, type: unknown, id: string): number {
  if (type === 'collect') {
    const charge = walletPayments(cloud, store_id, null).find((each) => each.id === id);
    return charge ? charge.amount_cents - sentBackOfCollect(cloud, charge) : 0;
  }
  const sale = cloud.db.find('sales', { id, store_id });
  // Once the funds are received or payout_queued there is nothing left to pay out. A failed payout
  // leaves the sale open to another try.
  if (!sale || !['in_escrow', 'failed_payout'].includes(sale.store_funds_status)) return 0;
  // Wallet payments of 3000 and 2000 give 5000. With none the sum is 0 and the sale's total stands
  // in, as for an order with no charge of its own.
  const taken = sumBy(walletPayments(cloud, store_id, id), (each) => each.amount_cents) || sale.total_cents;
  return taken - sentBackCents(cloud, store_id, id);
}

/**
 * Works out what each chosen item could pay out now, with a reason where it can't. It writes
 * nothing, so the preview and the payout itself share it.
 */
function holdsOf(cloud: Cloud, { store }: Actor, chosen: unknown) {
  // The map keeps one entry for each id, with the last type given. Without it, an item sent twice
  // would be paid out twice in the same payout.
  const distinct = new Map(asRecords(chosen).map((item) => [requireText(item, 'id'), item.type]));
  if (distinct.size === 0) throw invalid('items', 'Choose what to pay out.');
  return [...distinct].map(([id, type]) => {
    // Queued, processing and paid payouts all count as gone; failed ones don't. With 8000
    // collected and 5000 in a queued payout, 3000 can still go.
    const out = sentCents(livePayoutsOf(cloud, store.id, id), id);
    const amount_cents = Math.max(0, collectedCents(cloud, store.id, type, id) - out);
    const reason = reasonToHold(cloud, id, amount_cents, out);
    return { type, id, amount_cents, eligible: reason === null, ...(reason && { reason }) };
  });
}

/**
 * The marketplace is checked first, because its orders are refused even when money is held for
 * them. After that the amount already out only decides the wording.
 */
function reasonToHold(cloud: Cloud, id: string, heldCents: number, outCents: number): string | null {
  if (cloud.db.get('sales', id)?.origin_platform === 'marketplace')
    return 'The marketplace pays this order out itself, once it is delivered.';
  if (heldCents > 0) return null;
  return outCents > 0 ? 'This money, or part of it, is paid out or under way.' : 'No money is held for this.';
}

/**
 * Callers get the number masked, '0241234567' as '******4567', so the full one stays in the table.
 */
function profileOf(cloud: Cloud, storeId: string) {
  const profile = cloud.db.get('payout_profiles', storeId);
  if (!profile) return null;
  const { profile_id: id, account_name, account_number, mobile_network } = profile;
  const masked_account_number = `******${account_number.slice(-4)}`;
  return { id, account_name, masked_account_number, mobile_network, verification_status: 'verified' };
}

/**
 * Adds up one id's share over several payouts, since a batch also carries other items.
 */
const sentCents = (payouts: Payout[], id: string): number =>
  sumBy(payouts.flatMap(itemsOf), (item) => (item.id === id ? Number(item.amount_cents) : 0));

/** A sale may be paid by phone again while a payout is under way: that money stays held. */
function payoutStatusOfSale(cloud: Cloud, { store_id, status }: Payout, id: string): string {
  // The sale then stands at failed_payout, which collectedCents accepts, so it can be paid out
  // again.
  if (status === 'failed') return status;
  const live = livePayoutsOf(cloud, store_id, id);
  const taken = sumBy(walletPayments(cloud, store_id, id), (each) => each.amount_cents);
  // With 5000 taken by wallet, nothing sent back and 3000 in live payouts, 2000 is still held, so
  // the sale goes back to held even if this payout is paid.
  if (taken - sentBackCents(cloud, store_id, id) > sentCents(live, id)) return 'held';
  // A payout still under way outweighs a paid one: for one paid and one processing the answer is
  // processing. Only when every live payout is paid does the sale count as paid.
  return live.find((each) => each.status !== 'paid')?.status ?? status;
}

/**
 * Carries a payout's status over to its sales and their orders. The payout must be saved first,
 * because the status is worked out from the payouts in the database. Items of type 'collect' have
 * no sale to update.
 */
export function follow(cloud: Cloud, payout: Payout): Payout {
  for (const { id } of itemsOf(payout).filter(({ type }) => type !== 'collect')) {
    const { store_funds_status, ...escrow } = standingOf(payoutStatusOfSale(cloud, payout, String(id)));
    // Cleared again whenever the sale is not fully paid out, for instance when a later wallet
    // payment puts it back to held.
    const store_funds_received_at = escrow.payout_status === 'paid' ? cloud.nowIso() : null;
    const sale = save(cloud, 'sales', { id, store_funds_status, store_funds_received_at });
    // Paying out a part payment does not make the rest received.
    if (sale.buyer_payment_status === 'partially_paid') refreshSale(cloud, sale.id);
    // An order shares its id with its sale, and many sales may have none. It gets the payout and
    // escrow statuses, but not the funds status.
    if (cloud.db.get('orders', String(id))) save(cloud, 'orders', { id, ...escrow });
  }
  return payout;
}

/**
 * The way into a payout for single items and batches alike. The business check, the account and
 * the holds all come before the row is created, so a refusal at any of them leaves no payout
 * behind.
 */
export function payOut(cloud: Cloud, actor: Actor, kind: string, chosen: unknown, idempotency_key?: string): Payout {
  const { store } = actor;
  if (cloud.db.get('merchants', store.merchant_id)?.kyc_status !== 'approved')
    throw new Refusal(403, 'Verify the business before paying out.', { code: 'merchant_kyc_required' });
  const profile = profileOf(cloud, store.id);
  if (!profile) throw conflict('Add a payout account first.', 'PAYOUT_PROFILE_MISSING');
  const items = holdsOf(cloud, actor, chosen);
  // One item that can't be paid out refuses the whole payout, with the first such reason. Nothing
  // is quietly dropped from it.
  const reason = items.find(({ eligible }) => !eligible)?.reason;
  if (reason) throw conflict(reason, 'PAYOUT_NOT_HELD');
  const amount_cents = sumBy(items, (item) => item.amount_cents);
  const payout = { store_id: store.id, actor_id: actor.userId, kind, items, amount_cents, idempotency_key };
  // The masked number is copied into the payout, so its history goes on showing where it was sent
  // after the account changes. The row is created before follow reads the payouts back.
  return follow(cloud, create(cloud, 'payouts', { ...payout, destination: profile.masked_account_number }));
}

/**
 * The one word serves both as the payout's kind and as the type of its only item.
 */
const payOutOne = (type: string) => (call: WorkCall) => {
  payOut(call.cloud, call.actor, type, [{ type, id: call.params.id }]);
  return { success: true, escrow_status: 'release_queued' };
};

function submitBatch(call: WorkCall): Payout {
  const { cloud, body, actor } = call;
  const idempotency_key = requireText(body, 'idempotency_key');
  // A repeated key gets the first payout back. This has to come before payOut, which would find
  // the money already under way and refuse the retry.
  const known = cloud.db.find('payouts', { store_id: actor.store.id, idempotency_key });
  if (known) return known;
  const batch = payOut(cloud, actor, 'batch', body.items, idempotency_key);
  // Each save of the profile gives it a new profile_id, so an account saved since the preview no
  // longer matches. The amount works the same way: 8000 was shown, 1000 has been refunded since,
  // and 7000 differs.
  const isAsShown =
    body.expected_payout_profile_id === profileOf(cloud, actor.store.id)?.id &&
    firstNumber(body.expected_amount_cents) === batch.amount_cents;
  if (!isAsShown) throw conflict('The payout account or the amount has changed. Review it again.', 'PAYOUT_CHANGED');
  return batch;
}

/** Whoever may change settings, or finds the owner's till open, could have the shop's money sent to a wallet of their own. */
function tellOfPayoutAccount({ cloud, actor }: WorkCall, before: Row<'payout_profiles'> | undefined): void {
  const after = cloud.db.get('payout_profiles', actor.store.id);
  // Only a new number is told of, not a new name or network. The first account is told of too,
  // since there is no earlier number to equal it.
  if (!after || before?.account_number === after.account_number) return;
  const [name, number] = [displayName(cloud, actor.userId), after.account_number.slice(-4)];
  const deed = {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'payout_account',
    subject: `Payout account changed by ${name}`,
    body: `What customers pay from a wallet is paid out to this account from now on. Please see whether it is the shop's.`,
    line: `${after.account_name}, number ending in ${number}`,
  };
  tellOf(cloud, deed, leadersOf(cloud, actor.store.id));
}

export const escrowRoutes = described(escrowCalls, {
  'GET /stores/:storeId/payout-profile': atOutlet(['settings:read', 'payments:payout'], (call) => ({
    payout_profile: profileOf(call.cloud, call.actor.store.id),
  })),

  'PUT /stores/:storeId/payout-profile': atOutlet('settings:update', (call) => {
    const { cloud, body } = call;
    const { store } = call.actor;
    // Read before the save, so that the old number is there to compare with afterwards.
    const before = cloud.db.get('payout_profiles', store.id);
    // The client only ever gets the masked number from here, so a form may leave it out to keep
    // the stored one. The first profile has nothing to keep and must give a number.
    const keepsNumber = !firstText(body.account_number) && before !== undefined;
    save(cloud, 'payout_profiles', {
      store_id: store.id,
      profile_id: newSyncUuid(),
      account_name: requireText(body, 'account_name'),
      account_number: keepsNumber ? undefined : requirePhone(body, 'account_number', store.country_code),
      mobile_network: requireOneOf(body, 'mobile_network', ['mtn-gh', 'vodafone-gh', 'tigo-gh']),
    });
    tellOfPayoutAccount(call, before);
    return { payout_profile: profileOf(cloud, store.id) };
  }),

  'GET /payments/collect-escrow': atOutlet(['payments:process', 'payments:view_history', 'payments:payout'], (call) => {
    const { cloud, query } = call;
    const { store } = call.actor;
    // The time is cut to the length of end_date before comparing, so a plain day takes in the
    // whole of it: '2024-05-31T18:20' becomes '2024-05-31' and is in range.
    const isInRange = (at: string) =>
      at >= (query.start_date ?? '') && (!query.end_date || at.slice(0, query.end_date.length) <= query.end_date);
    // Refunds come off before the test for more than zero, so a payment that went back in full
    // drops out and one sent back in part shows the rest.
    const payments = walletPayments(cloud, store.id, null)
      .filter(({ created_at, customer_id }) => customer_id && isInRange(created_at))
      .map((charge) => ({ ...charge, amount_cents: charge.amount_cents - sentBackOfCollect(cloud, charge) }))
      .filter(({ amount_cents }) => amount_cents > 0)
      .map(({ id, amount_cents, checkout, created_at, updated_at, ...charge }) => {
        const customer_id = survivorId(cloud, 'customers', charge.customer_id);
        const customer = cloud.db.get('customers', customer_id);
        // The standing follows the last payout listed for this payment, failed ones included, and
        // is held where there has been none.
        return {
          payment_ref: id,
          amount_cents,
          customer_id,
          customer_name: customer?.name ?? null,
          customer_phone: customer?.phone ?? null,
          visit_id: firstText(asRecord(checkout).visit_id),
          ...standingOf(payoutsOf(cloud, store.id, id).at(-1)?.status ?? 'held'),
          created_at,
          updated_at,
        };
      });
    return { success: true, payments };
  }),

  'POST /payments/sales/:id/payout': atOutlet('payments:payout', payOutOne('goods')),
  'POST /payments/refs/:id/payout': atOutlet('payments:payout', payOutOne('collect')),

  'POST /payments/escrow/payout-batches/preview': atOutlet('payments:payout', (call) => {
    const { actor } = call;
    // Items that can't be paid out stay in the list with their reasons, but are left out of the
    // amount and the count. The batch itself refuses them, so they have to be taken out before it
    // is submitted.
    const items = holdsOf(call.cloud, actor, call.body.items);
    const preview = {
      payout_profile: profileOf(call.cloud, actor.store.id),
      amount_cents: sumBy(items, (item) => (item.eligible ? item.amount_cents : 0)),
      currency: actor.store.currency_code,
      item_count: items.filter(({ eligible }) => eligible).length,
      items,
    };
    return { success: true, preview };
  }),

  'POST /payments/escrow/payout-batches': atOutlet('payments:payout', (call) => {
    const batch = submitBatch(call);
    const { id, status, amount_cents, created_at } = batch;
    return { success: true, batch: { id, status, amount_cents, created_at, item_count: itemsOf(batch).length } };
  }),

  'POST /payments/escrow/payout-batches/reconcile': atOutlet(['payments:view_history', 'payments:payout'], (call) => {
    const { cloud, body } = call;
    const { store } = call.actor;
    // With min_age_seconds at 60, a payout created 30 seconds ago is left for a later call.
    // Without it, anything created up to now is taken.
    const newestMs = cloud.now() - (firstNumber(body.min_age_seconds) ?? 0) * 1000;
    for (const { id, status, created_at } of cloud.db.where('payouts', { store_id: store.id })) {
      // Paid and failed are final. A time that can't be read counts as 0, and so as old enough.
      if (status === 'paid' || status === 'failed' || (parseTimeMs(created_at) ?? 0) > newestMs) continue;
      // Each call moves a payout on by one step, so a queued one needs two calls to reach the
      // outcome in the settings.
      const next = status === 'queued' ? 'processing' : cloud.settings.payout_outcome;
      // The payout is saved first, as follow reads it back. Each step overwrites moved_at, which
      // the history uses as the time of the later event.
      follow(cloud, save(cloud, 'payouts', { id, status: next, moved_at: cloud.nowIso() }));
    }
    return { success: true };
  }),
});
