/*
 * Checks that the owner is told when a manager makes goods cheaper for half a day and then puts
 * the old value back. Each row of the table gives a setter, a usual and a brief value, and the
 * text that the owner should read, or null for no message at all. The manager needs the extra role
 * from letSet before the policy setters can work.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { cloud, edit, manager, pass, readBy } from '#tests/adum.ts';
import { DEMO_BUSINESS, demoMemberId, demoUnitId } from '#tests/cloud.ts';
import { operation } from '../testing/operations.ts';

/** The manager may change the outlet's settings. */
async function letSet(): Promise<void> {
  const [owner, business] = [await cloud.signIn('abena'), `/merchants/${DEMO_BUSINESS.id}`];
  const { roles } = await owner.succeed('GET', `${business}/roles`);
  const { id } = roles.find(({ role_key }: JsonRecord) => role_key === 'settings_editor');
  const { pack } = await owner.succeed('POST', `${business}/role-packs`, { name: 'Settings', role_ids: [id] });
  const job = { role: 'manager', pack_ids: [pack.id] };
  await owner.succeed('PATCH', `/stores/${owner.storeId}/staff/${demoMemberId('kwabena')}/role`, job);
}

/**
 * Takes the policy first and the value later, so that one row can set the usual and the brief
 * value with the same function.
 */
const setting = (name: string, field: string) => (value: unknown) =>
  manager.succeed('PUT', `/stores/${manager.storeId}/${name}-policy`, { [field]: value });
const pack = (field: string) => (value: unknown) => edit(manager, 'product_uom_stacks', 'bale', { [field]: value });

// A single costs 3,200, so 24 of them cost 76,800. A bale at 70,000 saves money and is told; one
// that is sold for a while at 80,000 saves nothing and is not.
test.each<[string, (value: unknown) => Promise<unknown>, unknown, unknown, cents: number, told: string | null]>([
  ['offers may take off more', setting('product-discount', 'max_product_discount_percent'), 5, 100, 0, 'up to 100%'],
  [
    'partners need not buy much',
    setting('partner-minimum-order', 'block_partner_minimum_order'),
    true,
    false,
    0,
    'least',
  ],
  ['a pack holds more', pack('conversion_factor'), 24, 48, 70_000, 'Sugar: 48 for ₵700.00'],
  ['a cheap pack is sold', pack('allow_selling'), false, true, 70_000, 'Sugar: 24 for ₵700.00'],
  ['a dear pack costs less', pack('sell_price_cents'), 90_000, 80_000, 0, 'Sugar: 24 for ₵800.00'],
  ['a pack is sold that saves nothing', pack('allow_selling'), false, true, 80_000, null],
  ['a pack is not sold', pack('allow_selling'), true, false, 80_000, null],
])('the owner reads that for half a day %s', async (_, set, usual, brief, sell_price_cents, told) => {
  const [base_uom_id, uom_id] = [demoUnitId('Bag'), demoUnitId('Bale')];
  const bale = { id: 'bale', product_id: 'sugar', uom_id, sell_price_cents, conversion_factor: 24 };
  await manager.push(
    operation('products', { id: 'sugar', name: 'Sugar', price_cents: 3200, base_uom_id }),
    operation('product_uom_stacks', bale),
  );
  await letSet();
  await set(usual);
  await pass(48);
  await set(brief);
  await pass(12);
  await set(usual);
  // A policy is set by a plain request, so an empty upload follows before the owner looks.
  await manager.push();
  const owner = await cloud.signIn('abena');
  expect(await readBy(owner, 'short_prices')).toEqual(told ? [expect.stringContaining(told)] : []);
});
