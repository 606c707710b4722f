/*
 * Starts the following of the outlet into the control centre.
 */
import { followOutletIntoControlCentre } from '#services/merchant/active-merchant.ts';

export function wireMerchant(): void {
  followOutletIntoControlCentre();
}
