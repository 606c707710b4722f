/*
 * Settles who may delete a product, whether a typed name confirms it and what the deletion
 * touches, then carries it out. deleteProductPermanently checks the role itself, but neither the
 * typed name nor the impact figures, so its caller has to deal with those first. The local rows
 * and the outbox entry are written in one transaction: if queueing fails, the product stays as it
 * was.
 */
import type { LocalDb } from '#db/types.ts';
// Takes a product off every till for good. Past sales keep its name.

import { withLocalDb } from '#db/connection.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { OWNER_OR_MANAGER } from '#lib/trade/people/rights.ts';
import { UserError } from '#lib/user-error.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { CANONICAL_FLOOR_STOCK_EXPR, floorStockJoinsSql } from '#services/inventory/floor-stock.ts';
import { enqueue } from '#services/outbox/enqueue.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { withdrawRefusedCreate } from '../sync-payloads.ts';
import { writeRetiredCatalogProductLocal } from './retire-product.ts';

export interface ProductDeleteImpact {
  salesCount: number;
  stockQuantity: number;
  openOrdersCount: number;
}

export const canDeleteProducts = (role: string | null | undefined): boolean => OWNER_OR_MANAGER.includes(role);

/**
 * "  Green   TEA " becomes "green tea", so case and spacing do not matter in the comparison.
 */
const plain = (name: string) => name.trim().replace(/\s+/g, ' ').toLowerCase();

/**
 * Without the first test, a product with a blank name would be confirmed by typing nothing.
 */
export const deleteNameMatches = (typed: string, name: string): boolean =>
  plain(typed) !== '' && plain(typed) === plain(name);

/**
 * DISTINCT counts an order once even if the product stands on two of its lines.
 */
const OPEN_ORDERS = `SELECT COUNT(DISTINCT o.id) AS n FROM order_items oi JOIN orders o ON o.id = oi.order_id
  WHERE oi.product_id = ? AND o.deleted_at IS NULL AND NOT ${CALLED_OFF.sql('lower(o.status)')}
    AND lower(COALESCE(o.status, 'pending')) NOT IN ('completed', 'delivered', 'refunded', 'rejected', 'failed')`;

/** A figure that cannot be read counts as 0. */
export async function getProductDeleteImpact(productId: string, db?: LocalDb): Promise<ProductDeleteImpact> {
  // Each figure is read on its own, so one failing query zeroes only itself. The SQL must name its
  // result n and take the product id as its one parameter.
  async function figure(sql: string): Promise<number> {
    const read = () => withLocalDb((db) => db.first<{ n: number | null }>(sql, [productId]), db);
    return (await attempt('[productService] Could not count:', read))?.n ?? 0;
  }
  // Sales are looked for in two tables and the larger count wins, so that a sale found in both is
  // not counted twice: 12 and 9 give 12, not 21.
  return {
    salesCount: Math.max(
      await figure('SELECT COUNT(DISTINCT sale_id) AS n FROM sale_items WHERE product_id = ?'),
      await figure('SELECT COUNT(DISTINCT transaction_id) AS n FROM transaction_items WHERE product_id = ?'),
    ),
    openOrdersCount: await figure(OPEN_ORDERS),
    stockQuantity: await figure(
      `SELECT ${CANONICAL_FLOOR_STOCK_EXPR} AS n FROM products p ${floorStockJoinsSql()} WHERE p.id = ?`,
    ),
  };
}

interface Deletion {
  productId: string;
  /**
   * Goes into the queued payload only; the local retirement is not narrowed to this outlet.
   */
  storeId: string | null;
  role: string | null | undefined;
}

export async function deleteProductPermanently({ productId: id, storeId, role }: Deletion): Promise<void> {
  if (!canDeleteProducts(role)) throw new UserError('Only owners and managers can delete products.');
  await assertCanMutateOffline();
  await withDbTransaction(
    async (db) => {
      // One timestamp serves the local rows and the queued payload, so both carry the same moment
      // of deletion.
      const payload = { id, store_id: storeId, deleted_at: nowIso() };
      await writeRetiredCatalogProductLocal(db, id, payload.deleted_at);
      await withdrawRefusedCreate(id, db);
      await enqueue({ entityType: 'products', entityId: id, operation: 'delete', payload }, db);
      requestSync(db);
    },
    {
      changed: ['products', 'store_products', 'store_product_sell_options'],
      source: 'local-write',
      reason: 'product-deleted',
    },
  );
}
