/*
 * Runs the finder over two small sources held in memory, one that throws errors and one that asks
 * about them.
 */
import { expect, test } from 'vitest';
import { findErrorsByWords } from './errors-by-words.ts';

const sell = `const NO_LINE = 'There is no line';
export function sell() {
  throw new UserError('This order was delivered');
  throw new UserError(NO_LINE);
}`;

/**
 * The check stands after a line break, hence ask.ts:2 in the report.
 */
const faultsOf = (check: string) => findErrorsByWords({ 'sell.ts': sell, 'ask.ts': `\nif (${check}) tell();` });

test.each([
  ['/order was delivered/i.test(reportOf(error))', 'This order was delivered'],
  ["error.message.includes('delivered')", 'This order was delivered'],
  ['errorMessage(error) === NO_LINE', 'There is no line'],
])('%s knows an error of the program by its words', (check, message) => {
  expect(faultsOf(check)).toEqual([`ask.ts:2 Knows "${message}" by its words.`]);
});

// Right for three reasons: a code is asked for first, no thrown message fits, or no words are
// read.
test.each([
  "hasErrorCode(error, 'delivered') || /order was delivered/.test(reportOf(error))",
  '/disk is full/.test(reportOf(error))',
  "error.code === 'delivered'",
])('%s is right', (check) => {
  expect(faultsOf(check)).toEqual([]);
});
