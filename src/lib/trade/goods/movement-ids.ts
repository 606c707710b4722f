// Movements that several devices may write down take their id from what they are for, so that the goods move once.
import { seededUuid } from '../../seeded-ids.ts';

/** The first stock of a product that came from a list. */
export const listedStockId = (productId: string): string => seededUuid(`bulk-opening:${productId}`);

/** A void, by a till or in the cloud. */
export const voidRestockId = (saleId: string, productId: string | null): string =>
  seededUuid(`tavo:void-stock:${saleId}:${productId}`);

/** The goods of one line of an order leave when it is packed. */
export const packedLineId = (saleId: string, lineId: string): string =>
  seededUuid(`tavo:capture-stock:${saleId}:${lineId}`);

/** What a line lacked goes back, where the whole order had been taken before anybody looked at the shelf. */
export const missingLineId = (lineId: string): string => seededUuid(`tavo:short-supply-stock:${lineId}`);
