/*
 * Finds the tone for a status word by searching the lists of its kind; the key of the list that
 * holds the word is the tone.
 */
import type { Tone } from './tones.ts';

/** Amber waits for somebody, red went wrong, green is done, blue is under way; the rest is neutral. */
const STATUSES = {
  payment: {
    primary: ['processing'],
    success: ['paid', 'completed', 'cleared', 'settled'],
    warning: ['pending', 'partial', 'partially_paid', 'unpaid', 'due'],
    danger: ['failed', 'bounced', 'overdue', 'refunded'],
  },
  stock: {
    primary: ['in_transit'],
    success: ['in_stock'],
    warning: ['low_stock', 'expiring'],
    danger: ['out_of_stock', 'expired'],
  },
  sync: {
    primary: ['syncing'],
    success: ['synced'],
    warning: ['pending', 'conflict'],
    danger: ['failed', 'error'],
  },
} satisfies Record<string, Partial<Record<Tone, string[]>>>;

/**
 * `Paid` is lowered to `paid` and found under `success`. Null becomes an empty text, which no list
 * holds, so it is neutral like any unknown word.
 */
export function statusTone(kind: keyof typeof STATUSES, status: string | null | undefined): Tone {
  const found = Object.entries(STATUSES[kind]).find(([, names]) => names.includes(status?.toLowerCase() ?? ''));
  return (found?.[0] as Tone | undefined) ?? 'neutral';
}
