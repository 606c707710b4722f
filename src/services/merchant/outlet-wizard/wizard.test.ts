/*
 * Checks the wizard's pure rules with small tables of cases: which steps open, which gap is named,
 * which return links are accepted, and how two summaries are worded.
 */
import { expect, test } from 'vitest';
import { EMPTY_OUTLET_FORM } from '../outlet-config/form.ts';
import { sharedBindingNote } from './options.ts';
import { shippingSummary } from './review.ts';
import {
  canOpenWizardStep,
  outletSetupGapLabel,
  outletSetupGaps,
  outletWizardReturnHref,
  safeOutletWizardReturn,
} from './steps.ts';

// Each row is the current step, the target, the catalog id and whether the move is allowed. Going
// back works even without a catalog.
test.each([
  ['outlet', 'warehouse', 'c', true],
  ['outlet', 'products', '  ', false],
  ['operations', 'review', 'c', false],
  ['review', 'catalog', '', true],
])('from %s to %s with catalog "%s" and a warehouse that is gone: %s', (from, to, catalogId, allowed) => {
  // The chosen warehouse is not among those listed, so only targets beyond the warehouse step are
  // blocked by it.
  const state = { catalogId, catalogs: [{ id: 'c' }], warehouseIds: ['gone'], warehouses: [{ id: 'w' }] };
  expect(canOpenWizardStep(from, to, state)).toBe(allowed);
});

// An empty catalog hides the nothing-listed gap, and leaving out listedCount reports none.
test.each([
  [{ productCount: 61, listedCount: 61 }, null],
  [{ productCount: 61, listedCount: 0 }, 'Nothing listed'],
  [{ productCount: 0, listedCount: 0 }, 'Empty catalog'],
  [{ productCount: 61 }, null],
])('an outlet with %j lacks: %s', (counts, gap) => {
  const setup = { catalogId: 'c', productCountKnown: true, warehouseCount: 1, ...counts };
  expect(outletSetupGapLabel(outletSetupGaps(setup))).toBe(gap);
});

const link = outletWizardReturnHref('s-1');

// The first case is an encoded array entry with an extra parameter, which the rebuilt link no
// longer has. The last is a cut-off escape that cannot be decoded.
test.each([
  [[encodeURIComponent(`${link}&other=1`)], link],
  [`${link}&next=//elsewhere`, null],
  [link.replace('&wizard=1', ''), null],
  [link.replace('s-1', 's.1'), null],
  ['%E0%A4%A', null],
])('the return link %s leads to %s', (parameter, expected) => {
  expect(safeOutletWizardReturn(parameter)).toBe(expected);
});

test('summaries leave out the outlet itself and use its currency', () => {
  expect(sharedBindingNote('catalog', [' ADUM ', 'Tafo'], 'Adum')).toContain('used by Tafo.');
  expect(shippingSummary({ ...EMPTY_OUTLET_FORM, deliveryMode: 'flat_rate', currencyCode: 'NGN' })).toBe(
    'Flat rate · ₦0.00',
  );
});
