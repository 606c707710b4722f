// Somebody agrees to a price, and to nothing that the sale was paid less than by it.

import { describe, expect, test } from 'vitest';
import { ago, cashier, cloud, manager } from '#tests/adum.ts';
import { sale } from '../testing/operations.ts';

// Pushes sales with agreed prices from a till and checks what the manager's report says was given
// away. Both tests put a sale total at odds with its lines, so that neither an agreed price nor a
// line's own subtotal can hide money that never came in.
describe('x', () => {
  test.each([
    ['which came to less than its lines', 100, 15_900],
    ['which came to what its lines say', 15_000, 1000],
  ])('the report of agreed prices names what was given away with a sale %s', async (_, total_cents, given) => {
    await cloud.signIn('kwabena', 'adum', cashier.deviceId);
    const till = await cloud.signIn('akosua', 'adum', cashier.deviceId);
    const sold = sale('sold', 5, { total_cents });
    Object.assign(sold.payload.items[0] ?? {}, {
      price_source: 'agreed',
      unit_price_cents: 3000,
      subtotal_cents: 15_000,
      public_unit_price_cents: 3200,
      agreed_approver_user_id: manager.userId,
      agreed_approved_at: ago(0),
    });
    // At the public price 5 × 3200 = 16,000. A total of 100 gives away 15,900, though the lines
    // claim 15,000; a total of 15,000 gives away 1000.
    await till.push(sold);
    const days = `from=${ago(24).slice(0, 10)}&to=${ago(0).slice(0, 10)}`;
    const { data } = await manager.succeed('GET', `/stores/${manager.storeId}/agreed-prices/report?${days}`);
    expect(data.totals.given_away_cents).toBe(given);
  });

  test('a line that somebody has agreed to hides nothing that other lines were sold for', async () => {
    await cloud.signIn('kwabena', 'adum', cashier.deviceId);
    const till = await cloud.signIn('akosua', 'adum', cashier.deviceId);
    // The second sale is never pushed. It lends its lines to the first, where each is put at 1
    // cent beside the agreed line.
    const [agreed, other] = [sale('sold', 5, { total_cents: 16_001 }), sale('other', 5)];
    Object.assign(agreed.payload.items[0] ?? {}, {
      price_source: 'agreed',
      agreed_approver_user_id: manager.userId,
      agreed_approved_at: ago(0),
    });
    // Its price is the usual one, but it is said to have come to a pesewa.
    for (const line of other.payload.items) agreed.payload.items.push({ ...line, subtotal_cents: 1 });
    await till.push(agreed);
    const days = `from=${ago(24).slice(0, 10)}&to=${ago(0).slice(0, 10)}`;
    const { data } = await manager.succeed('GET', `/stores/${manager.storeId}/agreed-prices/report?${days}`);
    expect(data.totals.given_away_cents).toBeGreaterThan(15_900);
  });
});
