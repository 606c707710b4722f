/*
 * Narrows a product's offers to nearby sellers and reckons the margin on a price.
 */
import { offersForProduct, sellerById } from './sample-data.ts';

export const NEAR_ME_REGION = 'Greater Accra';

const USUAL_MARKUP = 1.35;

/** Undefined for a seller who is not known. */
export const servesNearMe = (sellerId: string) => sellerById(sellerId)?.serves.includes(NEAR_ME_REGION);

export const countedOffers = (productId: string, nearMe: boolean) =>
  offersForProduct(productId).filter(({ sellerId }) => !nearMe || servesNearMe(sellerId));

/**
 * The margin is a share of the price paid: 10 sold at 12 gives 20.
 */
export const marginPct = (price: number, retail = USUAL_MARKUP * price): number =>
  price === 0 ? 0 : Math.round(((retail - price) / price) * 100);
