import { randomHex } from '../ids.ts';

/** What people call an order: the last six letters or digits of its id. */
export const formatShortOrderReference = (id: string): string =>
  (id.replace(/[^a-z0-9]/gi, '') || id).slice(-6).toUpperCase();

/** A pick batch's code: the time in UTC, two random digits and two letters of the outlet: 2612211845-3F-MA. */
export function newBatchCode(outletName: string | null | undefined, at: string): string {
  const letters = (outletName || 'ST')
    .replace(/[^a-z0-9]/gi, '')
    .slice(0, 2)
    .padEnd(2, 'X');
  return `${at.replace(/\D/g, '').slice(2, 12)}-${randomHex(1)}-${letters}`.toUpperCase();
}
