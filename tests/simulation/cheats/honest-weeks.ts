// Five weeks of an honest shop over a month's end. Each day has its usual sales, payments, orders and visits, and one of the
// told stories.
import { DAY_MS, toIso } from '#lib/time.ts';
import { missingLineId, packedLineId, voidRestockId } from '#lib/trade/goods/movement-ids.ts';
import * as ledgerIds from '#lib/trade/money/ledger-ids.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { DEMO_PEOPLE, demoCustomerId } from '../../../cloud/demo/business.ts';
import { operation, RICE } from '../../../cloud/testing/operations.ts';
import { atStage, BAG, edit, entry, onAccount, order, STORIES, sold, taken } from './honest-day.ts';
import { OFFICE_STORIES } from './honest-office.ts';
import { ago, type Step } from './shop.ts';

/** The month ends after the 27th. */
export const DAYS = 34;

const agent_user_id = DEMO_PEOPLE.yaw.id;
const customer_id = demoCustomerId('adwoa');

/** Those that leave the next day's sales and counts as they are. */
const TOLD = Object.entries({ ...STORIES, ...OFFICE_STORIES })
  .filter(([name]) => !/coupon|product|settings|counted|visited|marketplace|card|paid out|taken over/.test(name))
  .map(([, tell]) => tell);

/** The same, with each of its times so many days later. */
export const shifted = (step: Step, days: number): Step =>
  JSON.parse(
    JSON.stringify(step).replaceAll(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, (time) => toIso(Date.parse(time) + days * DAY_MS)),
  );

/** The ids that follow from that of a sale. */
const idsOf = (id: string): string[] => [
  ...Object.values(ledgerIds).map((idFor) => idFor(id, 'newCredit' as never)),
  voidRestockId(id, RICE),
  packedLineId(id, `${id}-line`),
  missingLineId(`${id}-line`),
  shortRefundIdForSale(id),
];

/** A story with names of its own, and on that day's visit. */
function retold(story: Step[], day: number): Step[] {
  const own = idsOf(`sold-${day}`);
  const text = idsOf('sold').reduce((said, id, at) => said.replaceAll(id, own[at] ?? id), JSON.stringify(story));
  const ofDay = (name: string) => `${name.replace(/^yaw-/, '')}-${day}`;
  return JSON.parse(text, (key, value) => {
    if (key === 'sale_ids') return value.map(ofDay);
    if (typeof value !== 'string') return value;
    if (/(^id|_id|Id|_ref|_key)$/.test(key)) return /^[a-z]+(-[a-z]+)*$/.test(value) ? ofDay(value) : value;
    return value.replace(/^(\/.*\/)(sold|batch|supplier|visit)\b/, (_, path, name) => path + ofDay(name));
  });
}

/** Each order is delivered on the next day. */
export function honestDay(day: number): Step[] {
  const [visit_id, before] = [`visit-${day}`, `order-${day - 1}`];
  const visit = { id: visit_id, agent_user_id, customer_id, status: 'active', started_at: ago() };
  const duty = { id: `day-${day}`, agent_user_id, checkin_at: ago(), status: 'open' };
  const onVisit = { customer_id, visit_id };
  const delivered = atStage('delivered', { stockCapturedAt: ago(), deliveredAt: ago() });
  const brought = [
    taken(before, 2),
    entry(`${before}-paid`, 'payment', -2 * BAG, { ...onVisit, transaction_id: before, tender: 'cash' }),
    edit('sales', before, { ...delivered, fulfillment_visit_id: visit_id }),
  ];
  const onTheirAccount =
    day % 2 ? onAccount(`debt-${day}`, 2) : [entry(`left-${day}`, 'payment', -2 * BAG, { tender: 'cash' })];
  const steps: Step[] = [
    { person: 'akosua', rows: [sold(`cash-${day}`, 2), taken(`cash-${day}`, 2), ...onTheirAccount] },
    {
      person: 'yaw',
      rows: [
        operation('agent_duty_sessions', duty),
        operation('agent_visits', visit),
        ...order(`order-${day}`, 2, { ...onVisit, cashier_id: agent_user_id }),
        ...(day > 1 ? brought : []),
      ],
    },
    ...retold(TOLD[day % TOLD.length]?.() ?? [], day),
    {
      person: 'yaw',
      rows: [
        edit('agent_visits', visit_id, { status: 'ended', ended_at: ago() }),
        edit('agent_duty_sessions', duty.id, { status: 'checked_out', checkout_at: ago() }),
      ],
    },
  ];
  // Three hours before noon, and on.
  return steps.map((step, index) => {
    const onDay = day + (index - 3) / 24;
    return { ...shifted(step, onDay), onDay };
  });
}

/** What bears a day's number there. */
export const NAMES = 'cash debt debt-debit order left visit day sold sold-debit paid share back cheque'.split(' ');
