/*
 * Plays days drawn from numbered seeds against the bundled page program and collects the problems
 * each day reports. The bundle is built once as text, and all tests share it. The first two tests
 * play it unchanged, for correctness and for repeatability. The others go through `problemsWith`,
 * which swaps one piece of that text for a fault and plays days until the report matches, so they
 * test whether the simulation notices.
 */
import { beforeAll, expect, test } from 'vitest';
import { HANG_MS } from '#tests/patience.ts';
import { bundlePage } from './bundle.ts';
import { playMany, replayCommand } from './many-days.ts';
import { drawSchedule, play } from './schedule.ts';
import { compileProgram } from './till.ts';

/**
 * Goes into the schedule and the replay command alike, so that a reported seed is replayed at the
 * length at which it failed.
 */
const STEPS = 30;
let script: string;

beforeAll(async () => {
  script = await bundlePage();
});

// The map puts the replay command before each failed seed's problems, so comparing with an empty
// list prints both when a day fails.
test('whatever a day brings, every sale arrives once and the figures agree', { timeout: 1.5 * HANG_MS }, async () => {
  const failures = await playMany(script, { from: 0, count: 240, steps: STEPS });
  expect([...failures].map(([seed, problems]) => [replayCommand(seed, STEPS), ...problems])).toEqual([]);
});

// A replay command is of use only while the seed alone decides the day.
test('a seed plays the same day again', async () => {
  const playIt = () => play(compileProgram(script), drawSchedule(7, STEPS));
  expect(await playIt()).toEqual(await playIt());
});

/** Plays days with a fault planted in the program, until one of them fails, or fails in the wanted words. */
async function problemsWith(
  sound: string | RegExp,
  broken: string,
  themes?: string[],
  wanted = /./,
  steps = STEPS,
): Promise<string> {
  // Splitting gives one piece more than there are matches. A pattern with a capture group would
  // add pieces of its own and spoil the count, so `sound` must have none.
  expect(script.split(sound).length - 1, `how often the program contains ${sound}`).toBe(1);
  // A `$` in `broken` can have a special meaning to `replace`, even where `sound` is a plain
  // string.
  const program = compileProgram(script.replace(sound, broken));
  let problems: string[] = [];
  // The default pattern needs one character, so an empty report plays on and the first reported
  // problem stops the loop.
  for (let seed = 0; seed < 80 && !wanted.test(problems.join('\n')); seed++) {
    ({ problems } = await play(program, drawSchedule(seed, steps, themes)));
  }
  // Holds the last day played only, which after 80 seeds without a match may be empty. The
  // caller's own expectation then fails.
  return problems.join('\n');
}

/**
 * These lists are plain strings, so the compiler does not notice a misspelt name.
 */
const VOIDS = ['cash sale', 'void', 'void', 'offline or back'];
const SALES = ['cash sale', 'part payment', 'void', 'void', 'assign', 'offline or back'];
const ORDERS = ['sale on account', 'assign', 'assign', 'void', 'void', 'offline or back'];
const TENDERS = ['cash sale', 'cash sale', 'part payment', 'store credit sale'];
const KILLS = ['cash sale', 'sale on account', 'page killed in mid-cycle', 'killed page'];
const EDITS = ['edit customer', 'edit customer', 'edit customer', 'edit product', 'switch customer'];

/** By evening all is well again: only a look at the till in between can tell. */
test.each([
  ['adds a movement to a figure that holds it already', 'new Map(ledgerRows.map(', 'new Map([].map(', VOIDS, 'may be'],
  [
    'lets the feed overwrite unsent sales',
    /return \(sale\) => here\.has\(textOf\S*\(sale\.id\)\)/,
    'return () => false',
    SALES,
    'not sent yet',
  ],
  [
    'drops what was typed when a colleague changes the record',
    /edits\.size === 0 \? shown/,
    'true ? shown',
    EDITS,
    'not sent yet',
  ],
])('an engine that %s is found out by noon', async (_, sound, broken, themes, words) => {
  // The dot does not cross a line break, so the words must stand in the same line as `after a
  // cycle:`.
  expect(await problemsWith(sound, broken, themes)).toMatch(new RegExp(`after a cycle: .*${words}`));
});

test.each([
  ['takes a lost answer for a yes', 'unanswered.push(row)', 'accepted.push({ row, result })'],
  ['forgets what a dead page was sending', 'await reclaimStuckProcessing(reclaimReason, { leaseMs: 0 })', ''],
])('an engine that %s is found out', async (_, sound, broken) => {
  expect(await problemsWith(sound, broken, KILLS)).toMatch(/the books say|still holds|in the cloud/);
});

test('a till that lets an older change undo a newer one, once it gets through, is found out', async () => {
  const themes = [...Array(4).fill('edit customer'), 'fault', 'fault', 'offline or back'];
  const trims = 'async function trimOvertakenEdits(saved, db) {';
  // Some days show it earlier, at the till. By evening the cloud must be wrong too.
  const isUndone = /the cloud has the .*the books say/;
  // The planted `return` directly after the opening brace skips the whole body. The pattern is
  // passed in as well, so days that show only other problems do not end the search.
  expect(await problemsWith(trims, `${trims} return;`, themes, isUndone, 4 * STEPS)).toMatch(isUndone);
});

test('a till that restocks a sale which another has voided already is found out', async () => {
  const isRestocked =
    /if \(await getRow\S*\("inventory_adjustments", idOf\(productId\), db\)\) stillOut\.delete\(productId\)/;
  const isFound = /void failed/;
  // `void 0` takes the place of the whole `if`, so the product stays in `stillOut` even when the
  // row is found.
  expect(await problemsWith(isRestocked, 'void 0', ORDERS, isFound, 2 * STEPS)).toMatch(isFound);
});

test('a till that sends a count as a mere difference is found out', async () => {
  const themes = ['shelf counted', 'cash sale', 'cash sale', 'offline or back'];
  const problems = await problemsWith('counted_quantity: quantity', 'counted: quantity', themes);
  expect(problems).toMatch(/the cloud has stock of .*the books say/);
});

/** Where each change becomes a row of the outbox. */
const QUEUED = 'JSON.stringify(entry.payload)';

/** Runs `fault` on the `payload` of every sale first. */
const queuedWith = (fault: string) => `JSON.stringify((({ payload }) => {
  const sent = payload.transaction;
  if (sent) { ${fault}; }
  return payload;
})(entry))`;

// Each fault is pasted as statements into `queuedWith`, where `payload` and `sent` are in scope.
// It changes the payload in place, and payloads without a transaction pass untouched.
test.each([
  ['a part payment as fully paid', 'sent.metadata.isPartial = false', 'paid state'],
  ['line prices of one pesewa', 'for (const line of payload.items) line.unit_price_cents = 1', 'lines'],
  [
    'a pack as a single piece',
    'for (const line of payload.items) Object.assign(line, { conversion_factor: 1, base_quantity: line.quantity })',
    'lines',
  ],
  ['tax equal to the total', 'sent.tax_cents = sent.total_cents', 'net, tax and total'],
  ['cash as card', `if (sent.payment_method === 'cash') sent.payment_method = 'card'`, 'tender'],
  ['twice its discount', 'sent.metadata.discount_cents *= 2', 'discount'],
  ['no store credit', 'sent.metadata.creditApplied = 0', 'store credit'],
])('an upload that sends %s is found out', async (_, fault, figure) => {
  // The search stops at the first day with any problem, so that very day must name the expected
  // figure.
  expect(await problemsWith(QUEUED, queuedWith(fault), TENDERS)).toContain(`the cloud has the ${figure} of`);
});
