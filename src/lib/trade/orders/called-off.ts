// Which sales do not stand. The lifecycle, the stage and the payment of a sale each have a word for it, and so has its
// marketplace order: whatever reads one of them asks here.
import { asRecord, firstText } from '../../values.ts';
import { wordGroup } from '../word-group.ts';

/** An order that was called off: the cloud gives back its money and its goods. Of a sale's lifecycle only. */
export const CANCELLED = wordGroup('cancelled', 'canceled');

/** A sale that was taken back at a till, which gives back both itself. Its transaction says "cancelled". */
export const VOIDED = wordGroup('voided', 'void');

export const CALLED_OFF = wordGroup(...CANCELLED.words, ...VOIDED.words);

/** Called off, or wholly returned. The transaction may still say "delivered", which must not bring the sale back. */
export const UNDONE = wordGroup(...CALLED_OFF.words, 'returned');

/** Left out of what was sold. A returned sale counts, because its return is taken off by itself. */
export const NEVER_COUNTED = wordGroup(...CALLED_OFF.words, 'draft');

export const CALLED_OFF_MESSAGE = 'This order was cancelled.';

interface SaleStatuses {
  lifecycle_status?: string | null;
  fulfillment_status?: string | null;
  /** Its transaction's. */
  payment_status?: string | null;
}

/** Any of the three may hear of it first. */
export const isSaleCalledOff = (sale: SaleStatuses): boolean =>
  [sale.lifecycle_status, sale.fulfillment_status, sale.payment_status].some(CALLED_OFF.includes);

/** When a sale was called off, by the `metadata` of its transaction. Null where nobody noted it. */
export function calledOffAt(metadata: unknown): string | null {
  const { cancelledAt, void: voided, shortPick } = asRecord(metadata);
  return firstText(cancelledAt, asRecord(voided).at, asRecord(shortPick).decidedAt);
}

/** The same in SQL, over a row of `transactions`. */
export const calledOffAtSql = (row: string): string => `iif(json_valid(${row}.metadata),
  COALESCE(${['cancelledAt', 'void.at', 'shortPick.decidedAt'].map((path) => `${row}.metadata ->> '$.${path}'`).join(', ')}), NULL)`;
