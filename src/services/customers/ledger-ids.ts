// Ledger rows that several devices may book for one sale take their id from the sale, so that they are one row.
import { md5Hex, uuidFromHex } from '#lib/ids.ts';

const idFromSeed = (seed: string): string => uuidFromHex(md5Hex(seed));

export const codShortSupplyCreditIdForSale = (saleId: string): string => idFromSeed(`tavo:cod-short-supply:${saleId}`);
