// What comes late of what Sales Reps are paid by: visits, orders, working days and new customers.

import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { CALLED_OFF, calledOffAt } from '#lib/trade/orders/called-off.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import type { WordGroup } from '#lib/trade/word-group.ts';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { cameToSomething, visitText } from '../field/visits.ts';
import type { Actor } from '../members/access.ts';
import { displayName, readAboutOf } from '../members/members.ts';
import type { InWords } from './earlier-figures.ts';
import { type DatedWork, monthBegan, tellOfEarlierWork, type Worker } from './earlier-work.ts';
import { gather } from './gathered.ts';
import { isReadMonth } from './read-months.ts';
import { saleNumber } from './sale-number.ts';

/** What Sales Reps are paid by, as lines tell of several. */
const PAID_BY = {
  customer: (count: number) => counted(count, 'new customer'),
  order: (count: number) => `${counted(count, 'order')} booked, delivered or changed`,
  visit: (count: number) => counted(count, 'visit'),
  'working day': (count: number) => counted(count, 'working day'),
};

interface PaidWork extends DatedWork {
  paidBy: keyof typeof PAID_BY;
  id: string;
  /** Who is paid by it, as the device says. */
  madeBy?: string | null;
}

/** Tells of earlier work by which a Sales Rep is paid: a phone that was kept off the network could add to a month that is over. */
export function tellOfEarlierPay(cloud: Cloud, worker: Worker, work: PaidWork): void {
  const { store, userId } = worker;
  const { paidBy, id, time, inWords, madeBy = userId } = work;
  if (tellOfEarlierWork(cloud, worker, work)) return;
  if (!time || time >= monthBegan(cloud, store) || isReadMonth(cloud, store, time) || !inWords()) return;
  const user_id = readAboutOf(cloud, store.id, userId, madeBy);
  const news = { kind: 'earlier_pay', record_id: `${paidBy}:${id}`, store_id: store.id, at: time, user_id };
  gather(cloud, { ...news, about: cloud.deviceKey });
}

/** Call with a row that names visits, before it is booked: reps are paid by how many came to something. */
export function tellOfWorkAfterwards(cloud: Cloud, worker: Worker, row: JsonRecord): void {
  for (const visitId of [row.visit_id, row.fulfillment_visit_id]) {
    const visit = cloud.db.get('agent_visits', firstText(visitId));
    if (!visit) continue;
    const inWords = () => (cameToSomething(cloud, visit) ? null : `first work on a ${visitText(cloud, visit)}`);
    const time = visit.ended_at ?? visit.deleted_at;
    tellOfEarlierPay(cloud, worker, { paidBy: 'visit', id: visit.id, time, inWords });
  }
}

/** What has changed of an order, if somebody is paid by that, and when it counts. */
function changeOf(cloud: Cloud, before: Row<'sales'>, after: Row<'sales'>): [what: string, time: unknown] | null {
  if (after.cashier_id !== before.cashier_id) {
    const [now, then] = [after, before].map(({ cashier_id }) => displayName(cloud, cashier_id));
    return [`${now} in place of ${then} as the seller of`, before.placed_at];
  }
  if (!after.visit_id) return null;
  const metadata = asRecord(cloud.db.get('transactions', after.id)?.metadata);
  const becomes = (words: WordGroup, column: 'fulfillment_status' | 'lifecycle_status') =>
    words.includes(after[column]) && !words.includes(before[column]);
  // An order that was called off at no known time never counted.
  if (becomes(CALLED_OFF, 'lifecycle_status')) return ['cancellation of', calledOffAt(metadata) ?? after.placed_at];
  if (after.short_supply_goods_cents !== before.short_supply_goods_cents)
    return ['goods missing of', asRecord(metadata.shortPick).decidedAt];
  return becomes(DELIVERED, 'fulfillment_status') ? ['delivery', metadata.deliveredAt] : null;
}

/** `before` is the order as it stood. */
export function tellOfEarlierOrder(cloud: Cloud, actor: Actor, before: Row<'sales'>): void {
  const after = cloud.db.get('sales', before.id);
  const [what, time] = (after && changeOf(cloud, before, after)) || [];
  if (!after || !what) return;
  const amount = formatCurrency(after.total_cents, actor.store.currency_code);
  const inWords = () => `${what} ${saleNumber(cloud, after.id)}, ${amount}`;
  const takesOff = what !== 'delivery';
  tellOfEarlierPay(cloud, actor, { paidBy: 'order', id: after.id, time: firstText(time), inWords, takesOff });
}

export const addedPayInWords: InWords = (_, sent) =>
  [...Map.groupBy(sent, ({ record_id }) => record_id.split(':')[0] as keyof typeof PAID_BY)].map(([what, { length }]) =>
    PAID_BY[what](length),
  );
