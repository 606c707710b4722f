/*
 * Plans the calls a salesman makes along a fixed route and what comes of them: van sales, orders,
 * payments of old bills, or a reason for buying nothing. planRounds returns a function that plans
 * one day, and its map of unpaid bills lives on between calls, so the days must be passed from the
 * oldest to the newest. Results are pushed onto the planner's trade, and the van's morning load is
 * added last, once it is known what was sold.
 */
import { DEMO_BUSINESS } from './business.ts';
import type { PastSale, SoldLine } from './past-sales.ts';
import type { Planner } from './plan-trade.ts';
import { ROUTE, VISITS } from './seed-field.ts';
import { fillBasket, take } from './shelf.ts';

const NO_SALE_REASONS = ['sufficient_stock', 'sufficient_stock', 'owner_absent', 'insufficient_funds', 'store_closed'];

const VAN_LOADS: SoldLine[] = [
  ['NP-137', 2, 'Carton'],
  ['NP-125', 12, 'Roll'],
  ['NP-127', 8, 'Roll'],
  ['NP-117', 1, 'Carton'],
  ['NP-124', 1, 'Carton'],
  ['NP-156', 1, 'Carton'],
];

/** Who may pay for what the van left at the next visit. */
const TRUSTED = ['adwoa', 'efua'];

/** Yaw's days on the road. What he sells is loaded that morning. */
export function planRounds({ dice, trade, shelves, orderOf, pay }: Planner) {
  const unpaid = new Map<string, PastSale>();

  return (daysAgo: number): void => {
    const loaded = new Map<string, SoldLine>();
    for (const [customer, planned] of Object.entries(ROUTE)) {
      const hour = Number.parseInt(planned, 10) + dice.between(0, 45) / 60;
      // A visit written by hand within an hour of this one takes its place.
      const isElsewhere = VISITS.some((own) => own.daysAgo === daysAgo && Math.abs(own.hour - hour) < 1);
      if (isElsewhere || dice.chance(0.12)) continue;

      const id = `${customer}:${daysAgo}`;
      const visit = { key: customer, id, daysAgo, hour };
      const sale = { key: `visit:${id}`, daysAgo, hour: hour + 0.2, customer, visit: id };
      const debt = unpaid.get(customer);
      // A bill must be more than four days old: one from 12 days ago is paid at a visit 7 days
      // ago, not at one 8 days ago.
      if (debt && (debt.daysAgo ?? 0) - daysAgo > 4) {
        pay({ sale: debt, type: 'payment', daysAgo, hour: hour + 0.3, visit: id });
        unpaid.delete(customer);
      }

      const load = dice.pick(VAN_LOADS);
      // A product leaves the van once a day at most, so `loaded` holds exactly what was sold.
      if (!loaded.has(load[0]) && dice.chance(0.6)) {
        const method = TRUSTED.includes(customer) && !unpaid.has(customer) && dice.chance(0.3) ? 'on_account' : 'cash';
        const sold: PastSale = { ...sale, method, from: 'van', lines: [load] };
        loaded.set(load[0], load);
        trade.sales.push(sold);
        if (method === 'on_account') unpaid.set(customer, sold);
      } else if (dice.chance(0.4)) {
        const lines = fillBasket(dice, shelves.adum, 80000, true);
        if (lines.length > 0) orderOf({ ...sale, method: 'cod', from: 'floor', lines }, daysAgo);
      } else if (!debt) Object.assign(visit, { unproductive_reason: dice.pick(NO_SALE_REASONS) });
      trade.visits.push(visit);
    }
    const lines = [...loaded.values()];
    if (lines.length === 0) return;
    trade.deliveries.push({ from: shelves.adum.place, to: DEMO_BUSINESS.vanId, lines, daysAgo, hour: 7.75 });
    take(shelves.adum, lines);
  };
}
