import { asRecord } from '../../values.ts';

type Undoing =
  /** It says when the money went back, and by which way. */
  | 'void'
  /** Nothing of the order was found: what it had brought went back as it came. */
  | 'nothing_found'
  | 'cancelled'
  /** By a till that did not note yet what it handed back. */
  | 'old_void';

/** How a sale came to nothing, or null if it stands. */
export function undoingOf(sale: { outcome: string | null; metadata: unknown } | null | undefined): Undoing | null {
  // Every row of an account asks, and hardly any sale is voided.
  if (sale?.outcome !== 'voided') return null;
  const { void: noted, shortPick, cancelReason } = asRecord(sale.metadata);
  if (asRecord(noted).at) return 'void';
  if (shortPick) return 'nothing_found';
  return cancelReason ? 'cancelled' : 'old_void';
}
