import type { LossKind, MovementKind } from './movement-kinds.ts';

/** What people do to the stock of a floor. */
export type AdjustMode = 'add' | 'remove' | 'set';

/**
 * `modes` says when it can be chosen, `kind` what a movement is that takes goods away for it. What a count finds missing is a
 * loss to every report, so goods that left on purpose are only ever removed.
 */
type Movement =
  | { kind: LossKind; modes: readonly AdjustMode[] }
  | { kind: Exclude<MovementKind, LossKind>; modes: readonly Exclude<AdjustMode, 'set'>[] };

type Reason = Movement & {
  label: string;
  /** Goods that are removed for it can't be sold, and wait in the Isolation Depot until somebody has looked at them. */
  isolates: boolean;
  /** What the history of stock files it under. There it goes by its label. */
  document: 'receive' | 'count' | 'opening' | 'correction';
};

/** Why somebody corrected stock by hand, in the order in which they can be chosen. */
const REASONS: Readonly<Record<string, Reason>> = {
  restock: { label: 'Restock', modes: ['add'], kind: 'correction', isolates: false, document: 'receive' },
  found: { label: 'Found stock', modes: ['add'], kind: 'correction', isolates: false, document: 'correction' },
  recount: { label: 'Physical count', modes: ['set'], kind: 'correction', isolates: false, document: 'count' },
  damage: { label: 'Damaged', modes: ['remove', 'set'], kind: 'damage', isolates: true, document: 'correction' },
  expiry: { label: 'Expired', modes: ['remove', 'set'], kind: 'correction', isolates: true, document: 'correction' },
  theft: { label: 'Theft or loss', modes: ['remove', 'set'], kind: 'loss', isolates: false, document: 'correction' },
  correction: {
    label: 'Correction',
    modes: ['add', 'remove', 'set'],
    kind: 'correction',
    isolates: false,
    document: 'correction',
  },
  opening: { label: 'Opening stock', modes: [], kind: 'correction', isolates: false, document: 'opening' },
};

/** Undefined for a word of another build. */
export const stockReason = (word: string | null): Reason | undefined =>
  word !== null && Object.hasOwn(REASONS, word) ? REASONS[word] : undefined;

export const reasonsFor = (mode: AdjustMode): { id: string; label: string }[] =>
  Object.entries(REASONS).flatMap(([id, { label, modes }]) =>
    modes.some((each) => each === mode) ? { id, label } : [],
  );

/** As the cloud takes it of a warehouse or a van, which it corrects itself. Beside it stands the reason in its own word. */
export function correctedAs(reason: string): 'recount' | 'damage' | 'correction' {
  if (reason === 'recount') return reason;
  return stockReason(reason)?.kind === 'damage' ? 'damage' : 'correction';
}

/** "theft: from the back shelf", "Floor removal (damage)" */
const STORED = /^((?:Floor removal|Isolated from floor) \()?([\w-]+)(?=[):]|$)/;

/** The reason that somebody chose for a movement, and what they typed beside it. */
export function readStockReason(stored: string): (Reason & { typed: string }) | undefined {
  const [before = '', , word = null] = STORED.exec(stored) ?? [];
  const reason = stockReason(word);
  return (
    reason && {
      ...reason,
      typed: stored
        .slice(before.length)
        .replace(/^\)?:?/, '')
        .trim(),
    }
  );
}

/** A movement's reason, with its stored word as people read it. What else was typed there stays. */
export const stockReasonText = (reason: string): string =>
  reason.replace(STORED, (all, before: string | undefined, word: string) => {
    const known = stockReason(word);
    return known ? (before ?? '') + known.label : all;
  });
