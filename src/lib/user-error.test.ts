/*
 * Checks what people read of a failure and what reaches the log. A UserError, a text or nothing at
 * all is answered without logging; other errors give the fallback and are logged once for each
 * object.
 */
import { expect, test, vi } from 'vitest';
import { failureReport, reportedError } from './failure-report.ts';
import { UserError } from './user-error.ts';
import { errorMessage } from './values.ts';

const PLAIN = 'Could not save the price.';

test.each([
  [new UserError('Sale not found'), 'Sale not found'],
  [Object.assign(new UserError('HTTP error 500'), { told: 'Try again later.' }), 'Try again later.'],
  ['Choose a customer.', 'Choose a customer.'],
  [undefined, PLAIN],
  [new UserError(''), PLAIN],
])('of %s people read "%s", and the log nothing', (failure, text) => {
  const log = vi.spyOn(console, 'error');
  expect([errorMessage(failure, PLAIN), log.mock.calls]).toEqual([text, []]);
});

test.each([
  [new Error('UNIQUE constraint failed: customers.phone')],
  [new TypeError('Failed to fetch')],
  [new DOMException('The operation was aborted.', 'AbortError')],
  [{ code: 1, message: 'User denied Geolocation' }],
])('nobody reads %s; the log has it whole, once', (failure) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Drops calls that an earlier row may have left on the same spy.
  log.mockClear();
  // Asked twice with the same object, since only the second call shows that a repeat is held back.
  expect([errorMessage(failure, PLAIN), errorMessage(failure, PLAIN)]).toEqual([PLAIN, PLAIN]);
  expect(log.mock.calls).toEqual([[expect.stringContaining(PLAIN), failure]]);
});

test('a log prints of an error only what there is, also once it has come from another thread', () => {
  const failure = new UserError('Sale not found');
  const passedOn = reportedError(failureReport(new Error('disk I/O error')));
  // `told` is merely declared in UserError, so it is no own property until somebody sets it.
  expect([failure, passedOn].flatMap((error) => Object.values(error))).not.toContain(undefined);
});
