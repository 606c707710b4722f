/*
 * Pins the exact texts behind the digests, since one changed character would make two equal copies
 * look different.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '#lib/ids.ts';
import {
  membershipIdDigest,
  projectCatalogValueLine,
  projectStoreSettingsLine,
  stableStringify,
  storeSettingsDigest,
} from './digests.ts';

// The empty id is dropped before sorting. A repeated one stays, so the second list hashes
// 'a\na\nb'.
test('ids digest alike in any order, but not when one is repeated', () => {
  expect(membershipIdDigest(['b', '', 'a'])).toBe(sha256Hex('a\nb'));
  expect(membershipIdDigest(['a', 'a', 'b'])).not.toBe(sha256Hex('a\nb'));
});

test("a listing's line", () => {
  const line = projectCatalogValueLine({
    id: 'p',
    is_active: '0',
    sell_options: [
      { uom_id: 'pack', is_active: 0, sell_price_cents: null },
      { uom_id: 'bag', is_active: 1, sell_price_cents: 10.5 },
    ],
    price_tiers: [{ id: 't', uom_id: 'bag', min_quantity: 1.5, unit_price_cents: 9, channel: null }],
    uom_stacks: [{ id: 's', uom_id: 'bag', conversion_factor: 12 }],
  });
  // The text '0' is not the number 0, so the listing's flag is 1. 10.5 cents round to 11, a null
  // price leaves nothing after the colon, and 'bag' sorts before 'pack'. The tier's null channel
  // is spelled out, while its absent store_id is empty.
  expect(line).toBe('p\t1\tbag:1:11,pack:0:\tt:bag:1.5:9:null:\ts:bag:12');
});

test.each([
  [{ b: [true, null], a: 'x' }, '{"a":x,"b":[1,]}'],
  [' {"b":[true,null],"a":"x"} ', '{"a":x,"b":[1,]}'],
  ['{broken}', '{broken}'],
  [Number.NaN, ''],
])('the stable form of %j', (value, text) => expect(stableStringify(value)).toBe(text));

test('settings', () => {
  expect(storeSettingsDigest(null)).toBe(sha256Hex(''));
  expect(projectStoreSettingsLine({ low_stock_threshold: '4.6' })).toMatch(/threshold=5\tlow_stock_alert_enabled=0$/);
});
