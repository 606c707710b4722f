import { expect, test } from 'vitest';
import { chooseActiveMerchantId } from './active-merchant.ts';
import { merchantIdentityLabel } from './identity.ts';

test.each([
  { remembered: 'B', ofSelectedStore: 'A', member: ['A', 'B'], active: 'B' },
  { remembered: 'left', ofSelectedStore: 'B', member: ['A', 'B'], active: 'B' },
  { remembered: 'left', ofSelectedStore: null, member: [null, 'A', 'B'], active: 'A' },
  { remembered: null, ofSelectedStore: 'A', member: [], active: 'A' },
  { remembered: 'A', ofSelectedStore: null, member: [], active: null },
])('remembered $remembered, at an outlet of $ofSelectedStore: $active', ({ member, active, ...known }) => {
  expect(chooseActiveMerchantId({ ...known, outlets: member.map((merchantId) => ({ merchantId })) })).toBe(active);
});

test('a placeholder is no name', () => {
  expect(merchantIdentityLabel({ name: ' My Business ', legal_name: ' Nyamekye Ltd ' })).toBe('Nyamekye Ltd');
  expect(merchantIdentityLabel({ name: 'merchant', legal_name: ' ' })).toBeNull();
});
