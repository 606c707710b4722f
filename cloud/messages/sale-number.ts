import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import type { Cloud } from '../core/cloud.ts';

const ALIKE = `SELECT id, payment_ref FROM transactions WHERE id <> ?1 AND store_id = (SELECT store_id FROM transactions WHERE id = ?1)
  AND (payment_ref = ?2 OR id BETWEEN ?2 AND ?2 || '~' OR id BETWEEN lower(?2) AND lower(?2) || '~') LIMIT 20`;

/**
 * As people look a sale up: "#4F2A9C01". Whoever sends one chooses its id and its reference, and could have somebody else's
 * sale found in its place.
 */
export function saleNumber(cloud: Cloud, id: string, payment_ref: string | null = null): string {
  const number = orderNumber(id, payment_ref);
  const alike = cloud.db.all<{ id: string; payment_ref: string | null }>(ALIKE, id, number);
  const isOnly = alike.every(
    (other) => ![other.payment_ref, null].some((ref) => orderNumber(other.id, ref) === number),
  );
  return isOnly ? `#${number}` : `#${number} (one of several with this number)`;
}
