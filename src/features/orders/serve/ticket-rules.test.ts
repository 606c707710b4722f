/*
 * Checks the edges of four rules used in serving tickets: how an order's age reads, which ticket a
 * link selects, when lines count as short, and when the queue changes form. Plain values go in and
 * come out, with nothing rendered or loaded.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS, toIso } from '#lib/time.ts';
import { isPartialFulfilment } from './line-supply.ts';
import { nextTicketQueueUsesPicker, pickSelectedTicketId } from './ticket-route.ts';
import { formatProcessAge } from './ticket-words.ts';

test.each([
  [-5, 'just now'],
  [59, '59 min ago'],
  [60, '1 hr ago'],
  [1439, '23 hr ago'],
  [1440, '1 day ago'],
  [7 * 1440, '1 week ago'],
])('an order of %i minutes reads "%s"', (minutes, label) => {
  // One fixed time serves as both base and clock, so the labels do not depend on when the test
  // runs. The row with -5 is an order placed in the future.
  const now = Date.UTC(2030, 0, 20);
  expect(formatProcessAge(toIso(now - minutes * MINUTE_MS), now)).toBe(label);
});

test.each([
  ['b', 'a', 'b'],
  ['gone', 'a', null],
  [null, 'b', 'b'],
  [null, 'gone', 'a'],
])('a link to %s with %s open selects %s', (focusSaleId, currentId, selected) => {
  expect(pickSelectedTicketId({ focusSaleId, currentId, ticketIds: ['a', 'b'] })).toBe(selected);
});

test('a recorded zero is short only once the goods are confirmed', () => {
  const lines = [{ id: 'a', quantity: 24, selectedQuantity: 2, fulfilledSelectedQuantity: 0 }];
  expect(isPartialFulfilment(lines)).toBe(false);
  expect(isPartialFulfilment(lines, {}, false)).toBe(true);
  expect(isPartialFulfilment(lines, { a: 0 })).toBe(true);
});

test('the strip keeps its form at five tickets', () => {
  // Each inner list answers for 4, 5 and 6 tickets. Only the middle one depends on the form
  // already in use.
  const forms = (usingPicker: boolean) => [4, 5, 6].map((count) => nextTicketQueueUsesPicker(count, usingPicker));
  expect([forms(false), forms(true)]).toEqual([
    [false, false, true],
    [false, true, true],
  ]);
});
