/*
 * Checks the payout rules on hand-made rows and canned replies, without a demo cloud. It covers
 * how a hold's statuses decide its bucket and whether it can be paid, how history rows are read
 * and worded, how the ledger is searched and exported, and when a payout's status is checked. Rows
 * for the ledger come from `hold`, which passes a minimal payment through the real conversion.
 */
import { expect, test } from 'vitest';
import { collectPaymentsToRecords } from '#services/reports/orders/account-collects.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { resetDevice } from '#tests/device.ts';
import { escrowActivityDetailPreview, escrowActivityDetailText } from './activity.ts';
import { claimDueCheckpoint, payoutStatusCountdownLabel } from './countdown.ts';
import { buildEscrowCsv, buildEscrowPdfHtml, escrowPayoutExportColumns } from './escrow-export.ts';
import { escrowActivityLabel, escrowHistoryService, normalizeEscrowActivity } from './escrow-history.ts';
import { canPayOutPosEscrowRow, escrowPayoutHoldLine, payoutOpenBucket } from './hold-rules.ts';
import { buildPayoutLedgerRows, payoutHeaderFigures, payoutRowMatchesSearch } from './ledger.ts';

const money = (cents: number) => `${cents}p`;

/**
 * Starts as a payment on account of 100 cents; a test names only the fields it depends on.
 */
const hold = (id: string, more: Partial<OrderTicket> = {}): OrderTicket => ({
  ...collectPaymentsToRecords('s', [{ payment_ref: id, amount_cents: 100 } as never])[0]!,
  ...more,
});

// The last three columns are bucket, payable and line. Review does not settle whether a hold can
// be paid: a failed transfer or a missing profile can be sent again, a dispute cannot. A released
// hold has no open bucket.
test.each([
  ['held_in_escrow', 'not_ready', {}, 'held', true, 'Held · ready to transfer'],
  ['held_in_escrow', 'held', { saleChannel: 'marketplace_b2c' }, 'held', false, 'Held · paid via marketplace'],
  ['held_in_escrow', 'held', { escrowHoldReason: 'No MoMo-profile' }, 'review', true, 'Held · ready to transfer'],
  ['release_queued', 'Processing', {}, 'progress', false, 'Transfer in progress'],
  ['release_failed', 'failed', {}, 'review', true, 'Transfer failed — retry needed'],
  ['disputed', 'held', {}, 'review', false, 'Disputed — needs review'],
  ['released', 'paid', {}, null, false, 'In escrow'],
])('a hold that is %s and %s %j', (escrowStatus, payoutStatus, more, ...expected) => {
  const row = { escrowStatus, payoutStatus, ...more };
  expect([payoutOpenBucket(row), canPayOutPosEscrowRow(row), escrowPayoutHoldLine(row)]).toEqual(expected);
});

test('malformed history rows are read; a refusal is a failure', async () => {
  // Just the last item survives. The others have a capitalised type, no id, or are no object, and
  // the numeric id 5 is read as text.
  const items = [{ type: 'Goods', id: 'a' }, { type: 'goods' }, 7, { type: 'collect', id: 5 }];
  resetDevice(({ path }) =>
    path.includes('transfers') ? { transfers: [null, { item_count: 0, items }] } : { success: false, error: ' ' },
  );
  // The null before it still takes up row 0, so the id made up for this row ends in 1. The stated
  // count of 0 gives way to the one item read.
  expect((await escrowHistoryService.listTransfers('s')).rows[1]).toMatchObject({
    id: 'transfer-1',
    kind: 'goods',
    status: 'queued',
    itemCount: 1,
    items: [{ id: '5', status: 'unknown', amountCents: 0 }],
  });
  expect(await escrowHistoryService.listActivity('s')).toEqual({
    success: false,
    rows: [],
    message: 'Could not load activity',
  });
  // An empty amount is unknown and becomes null, while 0 is a real amount and stays 0.
  expect(['', 0].map((amount_cents) => normalizeEscrowActivity({ amount_cents }, 0).amountCents)).toEqual([null, 0]);
});

test('events are named, and their details say nothing twice', () => {
  // Case is ignored, and a type without a label of its own is shown with its underscores as
  // spaces.
  const types = ['PAYOUT_RELEASED', 'release_held', 'refund_failed', 'Collect_hold_opened', 'manual_adjustment'];
  expect(types.map(escrowActivityLabel)).toEqual(['Paid', 'Held back', 'Reversed', 'Paid in', 'manual adjustment']);
  const row = {
    kind: 'batch',
    item_count: 3,
    summary: 'Failed: no wallet',
    provider_error: 'no wallet',
    sale_id: 's1',
  };
  // The provider's error is already part of the summary, so it is not repeated.
  expect(escrowActivityDetailText(normalizeEscrowActivity(row, 0), money)).toBe('Failed: no wallet · s1 · 3 holds');
});

// The cut comes after the first sentence or before the first "·", and blank text becomes a dash.
test.each([
  ['One. Two.', 'One.', true],
  ['Only one.', 'Only one.', false],
  ['Order 1 · 12.50', 'Order 1', true],
  [' ', '—', false],
])('%j previews as %j', (text, preview, hasMore) =>
  expect(escrowActivityDetailPreview(text)).toEqual({ preview, hasMore }),
);

test('a sale hides the payment with its id, and a search counts only its own share of a batch', () => {
  const sale = hold('abcdefghi', {
    metadata: null,
    paymentRef: null,
    customerName: 'Ama',
    escrowStatus: 'released',
    payoutStatus: 'paid',
    creditAppliedCents: 25,
  });
  // The first payment shares its id with the sale, so only the sale's row remains and the money is
  // not counted twice.
  const rows = buildPayoutLedgerRows([sale], [hold('abcdefghi'), hold('REF')]);
  expect(rows.map((row) => [row.reference, row.stateLabel])).toEqual([
    ['ABCDEFGH', 'Paid out'],
    ['REF', 'Account'],
  ]);
  expect(rows.map((row) => payoutRowMatchesSearch(row, '#abcdef'))).toEqual([true, false]);
  const items = ['abcdefghi', 'other'].map((id) => ({ type: 'goods', id, amount_cents: 75 }));
  const activityRows = [normalizeEscrowActivity({ event_type: 'payout_batch_paid', amount_cents: 150, items }, 0)];
  // Of the 150 batch only Ama's 75 counts, which is also her 100 less 25 of store credit. The
  // account figure stays at 100, as the search does not narrow it.
  expect(payoutHeaderFigures({ rows, range: {}, search: 'ama', activityRows })).toEqual({
    accountCents: 100,
    processingCents: 0,
    cameInCents: 75,
    paidOutCents: 75,
  });
});

test("a customer's name is neither a formula nor markup in an export", () => {
  // The name starts like a formula and holds a comma and a tag. The CSV needs the apostrophe and
  // quotes, the HTML only the escaping.
  const rows = buildPayoutLedgerRows([], [hold('REF', { customerName: '=1,<b>' })]);
  const columns = escrowPayoutExportColumns({ when: () => 'then', money });
  expect(buildEscrowCsv(rows, columns).split('\n')[1]).toBe(
    `"then","REF","'=1,<b>","Collect","100p","100p","Account","held_in_escrow",""`,
  );
  expect(buildEscrowPdfHtml('Payouts', '', rows, columns)).toContain('<td>=1,&lt;b&gt;</td>');
});

test('the countdown, and one check after a long pause', () => {
  // Remaining time is rounded up: at 19.2 s the 0.8 s left reads 0:01. At 20 s the count runs to
  // the check at 60 s, and at 130 s to 300 s, hence 2:50.
  expect([0, 19_200, 20_000, 130_000, 300_000].map((now) => payoutStatusCountdownLabel(0, now))).toEqual([
    'Checking in 0:20',
    'Checking in 0:01',
    'Checking in 0:40',
    'Server check in 2:50',
    'Waiting for Hubtel',
  ]);
  const claimed = new Set<number>();
  // The calls share `claimed`, so their order matters. At 65 s only the latest due check, 60, is
  // claimed; at 70 s it is taken already, and at 400 s so is 120.
  expect([65, 70, 125, 400].map((second) => claimDueCheckpoint(0, second * 1000, claimed))).toEqual([
    60,
    null,
    120,
    null,
  ]);
});
