/*
 * Seeds the money side of the marketplace: payout wallets, charges for mobile-money payments,
 * finished payouts, and discount campaigns with the products entered in them. seedPayouts derives
 * its charges from sales and credit payments already stored, so those must exist first.
 * seedWeeklyPayouts then replays past Fridays through the ordinary payout functions and picks up
 * some of those charges, so it belongs after seedPayouts. seedCampaigns shares no state with the
 * other two.
 */
import { DAY_MS, MINUTE_MS, toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { found } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import { activeActor } from '../members/access.ts';
import { follow, payOut } from '../payments/escrow-routes.ts';
import { DEMO_OUTLETS, DEMO_PEOPLE, demoId, demoProductId } from './business.ts';
import type { Timeline } from './timeline.ts';
import type { Trade } from './trade.ts';

const store_id = DEMO_OUTLETS.adum.id;

/** The wallet, the charges behind the past mobile-money payments, and the one payout. */
export function seedPayouts(cloud: Cloud, time: Timeline): void {
  const owner = DEMO_PEOPLE.abena;
  for (const [key, outlet] of Object.entries(DEMO_OUTLETS)) {
    const wallet = { account_name: owner.name, account_number: owner.phone, mobile_network: 'mtn-gh' };
    save(cloud, 'payout_profiles', { ...wallet, store_id: outlet.id, profile_id: demoId('payout_profiles', key) });
  }

  // A charge for a sale replaces user_id with the sale's cashier, even when that is undefined; a
  // charge for a credit payment keeps the one given here.
  const charge = {
    user_id: DEMO_PEOPLE.akosua.id,
    method: 'mobile_money',
    status: 'success',
    checkout: {},
    due_ms: 0,
  };
  for (const sale of cloud.db.where('transactions', { payment_method: 'mobile_money' })) {
    const { store_id, id: sale_id, payment_ref: id, customer_id, total_cents: amount_cents, created_at } = sale;
    // A marketplace order was paid on the marketplace.
    if (!id) continue;
    const user_id = sale.cashier_id ?? undefined;
    save(cloud, 'charges', { ...charge, store_id, user_id, id, sale_id, customer_id, amount_cents, created_at });
  }
  // Credit payments are stored as negative amounts, so the sign is turned: -5000 becomes a charge
  // of 5000. No sale_id is set, and seedWeeklyPayouts finds these charges by that. The charge id
  // takes the first eight characters of the entry's id in capitals.
  for (const entry of cloud.db.where('credit_transactions', { type: 'mobile_money' })) {
    const { id, store_id, customer_id, amount_cents, created_at } = entry;
    save(cloud, 'charges', {
      ...charge,
      store_id,
      id: `MM-${id.slice(0, 8).toUpperCase()}`,
      customer_id,
      amount_cents: -amount_cents,
      created_at,
    });
  }

  // The sale keyed 'paid-out' must have been seeded already, since its total becomes both the
  // payout's amount and that of its one item.
  const { id, total_cents: amount_cents } = found(cloud.db.get('sales', demoId('transactions', 'paid-out')), 'Sale');
  save(cloud, 'payouts', {
    id: demoId('payouts', 'first'),
    store_id,
    kind: 'batch',
    status: 'paid',
    actor_id: owner.id,
    amount_cents,
    items: [{ type: 'goods', id, amount_cents }],
    destination: `******${owner.phone.slice(-4)}`,
    created_at: toIso(time.daysAgo(7, 17)),
    moved_at: toIso(time.daysAgo(7, 17.05)),
  });
}

/** Every Friday afternoon the owner has the week's wallet money paid out. */
export function seedWeeklyPayouts(cloud: Cloud, time: Timeline, { days }: Trade): void {
  for (const outlet of Object.values(DEMO_OUTLETS)) {
    const actor = activeActor(cloud, outlet.id, DEMO_PEOPLE.abena.id);
    // Runs from the oldest day to yesterday. The sales in escrow are queried afresh each Friday,
    // so a later payout sees the state that earlier ones left.
    for (let daysAgo = days; daysAgo > 0; daysAgo -= 1) {
      const ms = time.daysAgo(daysAgo, 17.5);
      if (new Date(ms).getUTCDay() !== 5) continue;
      const held = cloud.db.where('sales', {
        store_id: outlet.id,
        store_funds_status: 'in_escrow',
        channel: 'in_store',
      });
      // The window includes its start and excludes its end, so a charge made exactly at 17:30 on a
      // Friday falls into the next payout and is not taken twice. Held sales have no lower bound,
      // so older ones still in escrow are included.
      const collected = cloud.db
        .where('charges', { store_id: outlet.id, sale_id: null, method: 'mobile_money' })
        .filter(({ created_at }) => created_at < toIso(ms) && created_at >= toIso(ms - 7 * DAY_MS));
      const items = [
        ...held.filter(({ placed_at }) => placed_at < toIso(ms)).map(({ id }) => ({ type: 'goods', id })),
        ...collected.map(({ id }) => ({ type: 'collect', id })),
      ];
      // A Friday with nothing to pay leaves no payout behind.
      if (items.length === 0) continue;
      const { id } = time.at(ms, () => payOut(cloud, actor, 'batch', items));
      // Three minutes after the request, at 17:33, the payout is marked as paid, and the updated
      // row is handed to follow.
      time.at(ms + 3 * MINUTE_MS, () =>
        follow(cloud, save(cloud, 'payouts', { id, status: 'paid', moved_at: cloud.nowIso() })),
      );
    }
  }
}

/**
 * from and to count days back, so negative values lie ahead: the first campaign began 2 days ago
 * and ends in 5, while the second starts in 31 days.
 */
const CAMPAIGNS = [
  { key: 'weekend', title: 'Weekend deals', type: 'weekly', from: 2, to: -5, min: 5, max: 20 },
  { key: 'school', title: 'Back to school', type: 'seasonal', from: -31, to: -45, min: 10, max: 30 },
];

const OPT_INS = [
  { sku: 'NP-101', discount_percentage: 10, status: 'approved' },
  { sku: 'NP-124', discount_percentage: 5, status: 'pending' },
];

export function seedCampaigns(cloud: Cloud, time: Timeline): void {
  for (const { key, title, type, from, to, min, max } of CAMPAIGNS) {
    save(cloud, 'campaigns', {
      id: demoId('campaigns', key),
      title,
      type,
      min_discount_percentage: min,
      max_discount_percentage: max,
      start_date: toIso(time.daysAgo(from)),
      end_date: toIso(time.daysAgo(to)),
    });
  }
  // Each outlet enters the same products, and only in the 'weekend' campaign, with discounts
  // inside its range of 5 to 20.
  for (const outlet of Object.values(DEMO_OUTLETS)) {
    for (const { sku, ...optIn } of OPT_INS) {
      const ids = { campaign_id: demoId('campaigns', 'weekend'), store_id: outlet.id, product_id: demoProductId(sku) };
      save(cloud, 'campaign_opt_ins', { ...ids, ...optIn });
    }
  }
}
