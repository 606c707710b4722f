// What is written into the notes of orders, and of the ledger rows that correct them.

/** On a sale whose money was handed back. */
export const VOIDED_NOTE = 'Voided: ';

export const voidedNotes = (notes: string | null | undefined, reason: string): string =>
  `${notes ? `${notes} | ` : ''}${VOIDED_NOTE}${reason}`;

export const NOTHING_SUPPLIED = 'No items available';

/** Ends the note of every credit for goods that were charged to the account and packed short. */
export const SHORT_SUPPLY_NOTE = 'Short supply: not delivered';

/** What was paid for goods that are no longer ordered went to the account. The cash itself stays in the drawer. */
export const ORDER_CHANGED_NOTE = 'Order changed';

/** Cash that a till handed back without knowing of the change. */
export const REFUNDED_TWICE_NOTE = 'Refunded in cash for goods that were off the order';
