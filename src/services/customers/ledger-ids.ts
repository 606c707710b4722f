// Ledger rows that several devices may book for one sale take their id from the sale, so that they are one row.
import { md5Hex, uuidFromHex } from '#lib/ids.ts';

export const stableUuidFromSeed = (seed: string): string => uuidFromHex(md5Hex(seed));

export const codBookingDebitIdForSale = (saleId: string): string =>
  stableUuidFromSeed(`tavo:cod-booking-debt:${saleId}`);

/** The sale's collections are numbered from 0. */
export const codCollectCreditIdForSale = (saleId: string, collection = 0): string =>
  stableUuidFromSeed(`tavo:cod-collect-credit:${saleId}:${collection}`);

export const codShortSupplyCreditIdForSale = (saleId: string): string =>
  stableUuidFromSeed(`tavo:cod-short-supply:${saleId}`);

export const voidReversalIdForSale = (saleId: string, movement: string): string =>
  stableUuidFromSeed(`tavo:void-reversal:${saleId}:${movement}`);
