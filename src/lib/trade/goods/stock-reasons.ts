/** Why somebody corrected stock by hand, as stored and as read. */
export const STOCK_REASONS = {
  restock: 'Restock',
  found: 'Found stock',
  correction: 'Correction',
  recount: 'Physical count',
  damage: 'Damaged',
  expiry: 'Expired',
  theft: 'Theft or loss',
  opening: 'Opening stock',
} as const;

export type StockReason = keyof typeof STOCK_REASONS;

const isReason = (word: string): word is StockReason => Object.hasOwn(STOCK_REASONS, word);

/** "theft: from the back shelf", "Floor removal (damage)" */
const STORED = /^((?:Floor removal|Isolated from floor) \()?([a-z]+)(?=[):]|$)/;

/** A movement's reason, with its stored word as people read it. What else was typed there stays. */
export const stockReasonText = (reason: string): string =>
  reason.replace(STORED, (all, before: string | undefined, word: string) =>
    isReason(word) ? (before ?? '') + STOCK_REASONS[word] : all,
  );
