// A cheque stays the piece of paper that somebody took, whoever says what has become of it.

import { expect, test } from 'vitest';
import { cashier, cloud, manager } from '#tests/adum.ts';
import { demoCustomerId } from '../demo/business.ts';
import { ledgerRow } from '../testing/operations.ts';

const cheque = (more = {}) => ({ status: 'pending', cheque_number: '004512', due_date: '2026-03-09', ...more });
/**
 * The id is fixed, so the second push changes the entry of the first instead of adding another.
 */
const row = (cheque_details: object) =>
  ledgerRow('cheque', -16_000, { id: 'kofi', customer_id: demoCustomerId('kofi'), cheque_details });

// Each case gives a title, what is said later, the status expected and, where it is not the
// cashier, who says it.
test.each([
  ['taken to the bank', { status: 'deposited' }, 'deposited'],
  ['photographed', { photo_url: 'https://pictures.test/cheques/kofi.jpg' }, 'pending', 'manager'],
  ['given the number of a cheque that does not exist', { cheque_number: '999999' }, 'pending'],
  ['due only in some years', { due_date: '2036-03-09' }, 'pending'],
])(
  'a cheque that a colleague has taken stays the same piece of paper when it is %s',
  async (_, said, status, by = 'cashier') => {
    await manager.push(row(cheque()));
    const till = by === 'manager' ? manager : cashier;
    await till.push({ ...row(cheque(said)), operation: 'update' });
    const { cheque_details } = await cloud.row('credit_transactions', 'kofi');
    // Number and due date must still be those first pushed; only the status may move. Further
    // fields, such as the photo, are ignored by `toMatchObject`, so this does not check whether
    // they were kept.
    expect(cheque_details).toMatchObject(cheque({ status }));
  },
);
