/*
 * Checks the price, status and batching helpers by calling them directly, then sends PUT requests
 * to the test cloud to see which discounts it takes, and from whom. Only the last test signs
 * anybody in.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { demoId, demoProductId } from '../../../../cloud/demo/business.ts';
import { computeCampaignPriceCents, getCampaignStatus, subscribeInBatches } from './campaigns.ts';

const cloud = useTestCloud();

test('a campaign price is in whole pesewas, half up', () => {
  const cases = [
    [1999, 15],
    [1999, 50],
    [45, 30],
    [999, 100],
  ] as const;
  // 1999 less 50% is 999.5 and gives 1000, and 45 less 30% is 31.5 and gives 32, while 1699.15
  // falls to 1699.
  expect(cases.map(([cents, discount]) => computeCampaignPriceCents(cents, discount))).toEqual([1699, 1000, 32, 0]);
});

test('a campaign is paused whatever its dates, and an unreadable date ends nothing', () => {
  const cases = [{ is_active: false }, { start_date: '2999-01-01' }, { end_date: '2001-01-01' }, { end_date: 'soon' }];
  // A date that a case leaves out parses to NaN and decides nothing, so each case tests one field
  // alone.
  expect(cases.map((each) => getCampaignStatus({ is_active: true, ...each } as never))).toEqual([
    'paused',
    'upcoming',
    'ended',
    'active',
  ]);
});

test('opt-ins go five at a time, and one that fails stops no other', async () => {
  let [flying, most] = [0, 0];
  const outcomes = await subscribeInBatches([...Array(12).keys()], async (item) => {
    // The peak is taken before the await, which lets the rest of the group start before this one
    // counts down.
    most = Math.max(most, ++flying);
    await Promise.resolve();
    flying -= 1;
    if (item === 0) throw new Error('No');
    return item;
  });
  expect(most).toBe(5);
  expect(outcomes.map((each) => (each.status === 'fulfilled' ? each.value : null))).toEqual([
    null,
    1,
    2,
    3,
    4,
    5,
    6,
    7,
    8,
    9,
    10,
    11,
  ]);
});

test('the cloud keeps the bounds and the right, and approves a new discount anew', async () => {
  const [owner, cashier] = [await cloud.signIn('abena'), await cloud.signIn('akosua')];
  const path = `/marketplace-promotions/campaigns/${demoId('campaigns', 'weekend')}/products/${demoProductId('NP-101')}`;
  const put = async (discount_percentage: number, till = owner) => {
    const { status, body } = await till.call('PUT', path, { discount_percentage });
    return body.subscription?.status ?? status;
  };
  // The calls are awaited in turn, so 20 arrives when 10 already stands, and the change puts the
  // approval back to pending.
  expect([await put(4), await put(21), await put(7.5), await put(12, cashier), await put(10), await put(20)]).toEqual([
    400,
    400,
    400,
    403,
    'approved',
    'pending',
  ]);
});
