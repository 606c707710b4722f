/*
 * Ties a component to the open charges, so it renders again once the charge of its sale is another
 * value.
 */
import { useSyncExternalStore } from 'react';
import { chargesChanged } from '#services/sales/payments/online/open-charges.ts';
import { chargeOfSale } from '#services/till/cart/standing.ts';

export const useSaleCharge = (saleId: string | null) =>
  useSyncExternalStore(chargesChanged.subscribe, () => chargeOfSale(saleId));
