/*
 * Pushes sales through a test cloud that has been told to fail, and checks what the till hears
 * apart from what was saved, since a lost answer can hide a push that went through. Each case of
 * the table adds one rule and sends sales a and b in one request over a real connection. The last
 * test calls the cloud without a till and reads its log instead.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { sale } from './operations.ts';
import type { NewRule } from './rules.ts';

const cloud = useTestCloud();

const path = '/sync/push';

// `seen` holds the success flags of an accepted push, else the status, or 'dropped' if fetch
// throws. With nth: 2, b is answered by the rule and a is saved. The rule for c finds nothing to
// act on, so both are saved.
test.each<{ rule: NewRule; seen: unknown; saved: string[] }>([
  { rule: { when: { path, nth: 2 }, do: { result: { success: false } } }, seen: [true, false], saved: ['a'] },
  { rule: { when: { path, entity_id: 'b' }, do: { status: 500 } }, seen: 500, saved: [] },
  { rule: { when: { path, entity_id: 'c' }, do: { status: 500 } }, seen: [true, true], saved: ['a', 'b'] },
  { rule: { when: { path: '/sync/*' }, do: { drop: 'after' } }, seen: 'dropped', saved: ['a', 'b'] },
  { rule: { when: {}, do: { drop: 'before' } }, seen: 'dropped', saved: [] },
  { rule: { when: { path }, do: { max_bytes: 100 } }, seen: 413, saved: [] },
  { rule: { when: { path, entity_type: 'transactions' }, do: { conflict: {} } }, seen: 409, saved: [] },
])('$rule.do for $rule.when, over a real connection', async ({ rule, seen, saved }) => {
  const till = await cloud.signIn();
  await cloud.addRule(rule);
  const body = JSON.stringify(till.pushBody([sale('a'), sale('b')]));
  const response = await fetch(cloud.apiUrl + path, { method: 'POST', headers: till.headers, body }).catch(() => null);

  expect(
    response?.ok ? (await response.json()).results.map(({ success }: any) => success) : (response?.status ?? 'dropped'),
  ).toEqual(seen);
  expect((await cloud.rows('sales', { total_cents: 3200 })).map(({ id }) => id)).toEqual(saved);
});

test('a rule lets calls through, acts as often as asked, and all of it is logged', async () => {
  // The first call is skipped, the second and third are altered, and the fourth finds the rule
  // used up.
  await cloud.addRule({ when: { path: '/healthz' }, skip: 1, times: 2, do: { merge: { ok: false } } });
  for (let calls = 0; calls < 4; calls += 1) await cloud.call('GET', '/healthz');
  expect((await cloud.requests('/health*')).map(({ answer }) => answer.ok)).toEqual([true, false, false, true]);
});
