/*
 * Turns stored dates, counts and transfer statuses into the words and colours that the warehouse
 * screens show.
 */
import { formatStoreDate } from '#lib/calendar/index.ts';
import { keyInWords } from '#lib/key-in-words.ts';
import type { Tone } from '#ui/index.ts';

/**
 * Null and an empty text come back unchanged.
 */
export const dayOf = (time: string | null) => time && formatStoreDate(time);

/** "3 TRANSFERS FOUND" */
export const countLine = (count: number, noun: string, search: string): string =>
  `${count} ${noun}${count === 1 ? '' : 'S'}${search ? ' FOUND' : ''}`;

export const transferStatusLabel = (status: string | null): string => keyInWords((status ?? '').toLowerCase());

const TONES: Record<string, Tone> = {
  pending: 'warning',
  shipped: 'primary',
  received: 'success',
  cancelled: 'danger',
};

/**
 * Case does not matter: "SHIPPED" gives `primary`. Null or an unlisted status gives `neutral`.
 */
export const shipmentTone = (status: string | null): Tone => TONES[status?.toLowerCase() ?? ''] ?? 'neutral';
