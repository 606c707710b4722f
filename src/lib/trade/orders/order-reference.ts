import { isSyncUuid, randomHex } from '../../ids.ts';
import { firstText } from '../../values.ts';

/** What people call an order, on every screen, slip and file: its payment reference, else the start of its id. */
export function orderNumber(saleId: string, paymentRef: string | null | undefined): string {
  const reference = firstText(paymentRef);
  // A return keeps the id of its sale there.
  return reference && !isSyncUuid(reference) ? reference : saleId.slice(0, 8).toUpperCase();
}

/** In a text that names the order by its id. */
export const withOrderNumber = (text: string, saleId: string, paymentRef: string | null | undefined): string =>
  text.replace(saleId, orderNumber(saleId, paymentRef));

/** A pick batch's code: the time in UTC, two random digits and two letters of the outlet: 2612211845-3F-MA. */
export function newBatchCode(outletName: string | null | undefined, at: string): string {
  const letters = (outletName || 'ST')
    .replace(/[^a-z0-9]/gi, '')
    .slice(0, 2)
    .padEnd(2, 'X');
  return `${at.replace(/\D/g, '').slice(2, 12)}-${randomHex(1)}-${letters}`.toUpperCase();
}
