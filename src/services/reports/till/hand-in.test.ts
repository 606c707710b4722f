/*
 * Puts raw visits, sales and credit rows into a test database and compares the printed lines that
 * `loadHandIn` yields from them. No test writes to `money_movements`: `loadHandIn` books what is
 * new before it reads, so a second load in the same test also sees rows inserted since the first.
 * Start and end are the same day, without which `daysBefore` would stay empty.
 */
import { expect, test } from 'vitest';
import { insertRow } from '#db/rows.ts';
import { useTestDatabase } from '#tests/database.ts';
import { daysBeforeLines, handInLines, loadHandIn } from './hand-in.ts';

useTestDatabase();

const DAY = '2026-03-10';
const today = { store_id: 's', created_at: `${DAY}T10:00:00.000Z` };
const cash = { cashier_id: 'kofi', payment_method: 'cash', payment_status: 'completed' };
/**
 * Accra keeps UTC all year, so the date in each `Z` time here is also the shop's business date.
 */
const load = () => loadHandIn('s', DAY, DAY, 'Africa/Accra');

test('each person hands in their own delivery fees, each Sales Rep their cash, and the card terminal has a slip', async () => {
  const visit = { store_id: 's', customer_id: 'c', started_at: today.created_at };
  for (const [id, first_name] of Object.entries({ yaw: 'Yaw', esi: 'Esi' })) {
    await insertRow('users', { id, first_name });
    await insertRow('agent_visits', { ...visit, id: `of ${id}`, agent_user_id: id });
  }
  // The visit decides who holds the cash, not the cashier `kofi` on every row. Esi's 300 and 400
  // make one line of 700, and the 50 without a visit gets no line.
  const takings = { a: ['of yaw', 1000], b: ['of esi', 300], c: ['of esi', 400], d: [null, 50] } as const;
  for (const [id, [visit_id, total_cents]] of Object.entries(takings))
    await insertRow('transactions', { ...today, ...cash, id, visit_id, total_cents });
  // Esi records this on Yaw's visit and it must stand under Esi: only cash with a rep goes by the
  // visit's agent.
  const byCard = { customer_id: 'c', amount_cents: -200, type: 'payment', tender: 'card', recorded_by: 'esi' };
  await insertRow('credit_transactions', { ...today, ...byCard, id: 'p', visit_id: 'of yaw' });
  const feesTaken = Object.entries({ yaw: 20, esi: 15 }).map(([by, cents]) => ({ by, cents, at: today.created_at }));
  // Must not be netted to 15 with Yaw's 20: negative fees are grouped apart.
  const lowered = { ...feesTaken[0], cents: -5 };
  const order = { ...today, payment_method: 'cod', payment_status: 'pending', total_cents: 900 };
  await insertRow('transactions', {
    ...order,
    id: 'o',
    metadata: JSON.stringify({ feesTaken: [...feesTaken, lowered] }),
  });
  expect(handInLines(await load()).map(({ label, cents }) => `${label} ${cents}`)).toEqual([
    'Delivery fees, Yaw 20',
    'Delivery fees, Esi 15',
    'Fees given back, Yaw -5',
    'With Yaw 1000',
    'With Esi 700',
    'Card terminal, Esi 200',
  ]);
});

test('a day says what the last ones with cash have come to, also by what was rung up after their count', async () => {
  const said = async () => daysBeforeLines(await load()).map(({ label, cents }) => `${label} ${cents}`);
  const sell = (id: string, total_cents: number, more: object = {}) =>
    insertRow('transactions', {
      ...cash,
      store_id: 's',
      created_at: '2026-03-07T18:00:00.000Z',
      id,
      total_cents,
      ...more,
    });
  expect(await said()).toEqual([]);
  await sell('a', 1000);
  expect(await said()).toEqual(['7 Mar 1000']);
  await sell('b', 200);
  await sell('c', 30, { visit_id: 'visit' });
  await sell('d', 1, { created_at: '2026-03-08T18:00:00.000Z' });
  const feesTaken = [{ by: 'kofi', cents: 15, at: '2026-03-07T19:00:00.000Z' }];
  // A sale of 0 brings in the fee alone, so the cash of 7 March stays 1000 + 200.
  await sell('e', 0, { metadata: JSON.stringify({ feesTaken }) });
  const byCard = { customer_id: 'c', amount_cents: -8, type: 'payment', tender: 'card' };
  await insertRow('credit_transactions', { ...byCard, id: 'p', store_id: 's', created_at: '2026-03-07T19:00:00.000Z' });
  expect(await said()).toEqual([
    '8 Mar 1',
    '7 Mar 1200',
    '7 Mar, delivery fees 15',
    '7 Mar, Sales Reps 30',
    '7 Mar, card terminal 8',
  ]);
});

test('the last evening before a long weekend is among the days before, though somebody rings up a trifle on each day of it', async () => {
  // Going back from 10 March, the 9th, 8th, 7th and 6th fill four of the five places in
  // `DAYS_BEFORE`, and the 5th takes the last.
  for (const [day, total_cents] of Object.entries({ 5: 160_000, 6: 100, 7: 100, 8: 100, 9: 100 }))
    await insertRow('transactions', {
      ...cash,
      id: day,
      store_id: 's',
      created_at: `2026-03-0${day}T21:00:00.000Z`,
      total_cents,
    });
  expect(daysBeforeLines(await load())).toContainEqual({ label: '5 Mar', cents: 160_000 });
});
