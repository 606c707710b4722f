import { expect, test } from 'vitest';
import { signIn } from '#tests/steps.ts';
import { useShop } from '#tests/till.ts';

const shop = useShop();

test('a cashier signs in and stands at the register', async () => {
  const page = await shop.openTill('/auth/login');
  await signIn(page, 'akosua');
  expect(new URL(page.url()).pathname).toBe('/store');
});
