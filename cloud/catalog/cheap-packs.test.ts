import { expect, test } from 'vitest';
import { cloud, manager, pass, readBy } from '#tests/adum.ts';
import { RICE } from '../testing/operations.ts';

test.each([
  ['below what its goods have cost', 38_000, true],
  ['a little below that of single bags', 61_000, false],
])('a new pack whose price stays %s is read about', async (_, sell_price_cents, isTold) => {
  const path = `/products/${RICE}/uom-stack`;
  const stack = await manager.succeed('GET', path);
  const units = await manager.succeed('GET', '/global-units');
  const { id: uom_id } = units.find(
    ({ id }: { id: string }) => !stack.some((row: { uom_id: string }) => row.uom_id === id),
  );
  const pack = { uom_id, conversion_factor: 20, sell_price_cents, allow_selling: true, pos_enabled: true };
  await manager.succeed('POST', path, { stack: [...stack, pack] });
  for (const _ of [1, 2, 3]) {
    await pass(24);
    await manager.push();
  }
  const owner = await cloud.signIn('abena');
  for (const reader of [owner, manager]) expect((await readBy(reader)).some((text) => /rice/i.test(text))).toBe(isTold);
});
