// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { durableStorage } from './durable-storage.ts';
import { keyValueStorage } from './storage.ts';

/**
 * Reads the page's storage directly, because `durableStorage.getItem` would itself write what is
 * waiting and hide the delay.
 */
const stored = (key: string) => keyValueStorage.getItem(key);

test('what waits for its frame is stored before anything else happens', async () => {
  for (const next of [
    () => dispatchEvent(new Event('pagehide')),
    () => document.dispatchEvent(new Event('visibilitychange')),
    () => durableStorage.getJson('cart'),
    () => durableStorage.setItem('charge', String(Math.random())),
    () => durableStorage.saved(),
  ]) {
    durableStorage.setJson('cart', 'before');
    durableStorage.setJsonAfterFrame('cart', 'tapped');
    // Nothing has been drawn yet, so the older value still stands.
    expect(stored('cart')).toBe('"before"');
    await next();
    expect(stored('cart')).toBe('"tapped"');
  }
  durableStorage.setJsonAfterFrame('cart', 'tapped again');
  durableStorage.removeItem('cart');
  // A second waiting write shows when the frame has passed: had the removed cart still been
  // queued, it would be back by then.
  durableStorage.setJsonAfterFrame('other', 1);
  await expect.poll(() => stored('other')).toBe('1');
  expect(stored('cart')).toBeNull();
});
