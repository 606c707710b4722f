/*
 * Reads the returned lines of one store and shapes them for display. queryReturnLines yields a
 * flat row for each line of goods, with the fields of its return repeated on it. buildReturnLog
 * groups those rows by return and buildProductReturnSummaries groups the same rows by product, so
 * one read can feed both. The two filters then search the finished entries in memory, without
 * going back to the database.
 */
import type { LocalDb } from '#db/types.ts';
// What customers brought back, and whether it went to the floor or to the Isolation Depot.

import { withLocalDb } from '#db/connection.ts';
import { jsonOrEmpty } from '#db/json-sql.ts';
import { MAY_BE_PAID_BACK } from '#db/schema/index-conditions.ts';
import { sqliteOrderableTimestamp } from '#db/timestamps.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { holdsSearch } from '#lib/search.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { SQL_OPEN } from '#services/outbox/rules.ts';
import { BRINGS_GOODS_BACK, CLEARED_DEBT_CENTS, IS_STANDING_RETURN } from '../transactions/returns-sql.ts';

/**
 * A cap on lines, not on returns: a return of three products uses up three.
 */
const MOST_LINES = 2000;

export interface ReturnLine {
  returnId: string;
  originalTransactionId: string | null;
  /**
   * The sale's own payment_ref. The return's payment_ref holds the id of the sale instead.
   */
  originalReference: string | null;
  customerName: string | null;
  refundMethod: string | null;
  headerReason: string | null;
  lineReasonCode: string | null;
  productId: string | null;
  productName: string | null;
  sku: string | null;
  barcode: string | null;
  /**
   * Positive, though the stored quantity of a returned line is negative.
   */
  units: number;
  restockedUnits: number;
  /** Of the whole return. */
  refundAmountCents: number;
  /**
   * Also of the whole return and repeated on each of its lines, so it must not be summed over
   * them.
   */
  clearedDebtCents: number;
  createdAt: string;
  hasPendingSync: boolean;
}

const [HEAD, LINE] = [jsonOrEmpty('t.metadata'), jsonOrEmpty('line.metadata')];

/**
 * In SQLite `||` binds tighter than IN, so the joined "store:id" text is what gets looked up in
 * the outbox. CROSS JOIN makes SQLite read the transactions first and their lines second. The id
 * in the ORDER BY keeps the lines of one return together when two returns share a timestamp.
 */
const returnLinesSql = (most: number) => `
  SELECT t.id AS returnId, t.payment_ref AS originalTransactionId,
    (SELECT payment_ref FROM transactions WHERE id = t.payment_ref) AS originalReference, c.name AS customerName,
    COALESCE(NULLIF(${HEAD} ->> 'refundMethod', ''), t.payment_method) AS refundMethod,
    COALESCE(NULLIF(${HEAD} ->> 'reason', ''), NULLIF(TRIM(t.notes), '')) AS headerReason,
    ${LINE} ->> 'reasonCode' AS lineReasonCode, line.product_id AS productId,
    COALESCE(NULLIF(p.name, ''), line.product_name) AS productName, p.sku, p.barcode, abs(line.quantity) AS units,
    iif(${LINE} ->> 'condition' = 'sellable', abs(line.quantity), 0) AS restockedUnits,
    abs(COALESCE(t.total_amount_cents, t.total_cents, 0)) AS refundAmountCents,
    ${CLEARED_DEBT_CENTS} AS clearedDebtCents, t.created_at AS createdAt,
    t.store_id || ':' || t.id IN (SELECT entity_id FROM sync_queue WHERE entity_type = 'transactions' AND ${SQL_OPEN})
      AS hasPendingSync
  FROM transactions t CROSS JOIN transaction_items line ON line.transaction_id = t.id
  LEFT JOIN products p ON p.id = line.product_id LEFT JOIN customers c ON c.id = t.customer_id
  WHERE t.store_id = ? AND ${MAY_BE_PAID_BACK} AND ${IS_STANDING_RETURN} AND ${BRINGS_GOODS_BACK} AND line.deleted_at IS NULL AND line.quantity < 0
  ORDER BY ${sqliteOrderableTimestamp('t.created_at')} DESC, t.id DESC LIMIT ${most}`;

/** Newest first. `null` reads all of them, as totals need. */
export async function queryReturnLines(
  storeId: string,
  mostLines: number | null = MOST_LINES,
  db?: LocalDb,
): Promise<ReturnLine[]> {
  // SQLite takes a negative LIMIT as no limit. Leaving the argument out gives the default cap, so
  // only an explicit null reads everything.
  const lines = await withLocalDb((db) => db.all<ReturnLine>(returnLinesSql(mostLines ?? -1), [storeId]), db);
  // SQLite has no booleans and answers 0 or 1.
  return lines.map((line) => ({ ...line, hasPendingSync: Boolean(line.hasPendingSync) }));
}

/**
 * The prefix comes from the notes that returnRow writes, which the query uses where the metadata
 * has no reason: "Return: wrong size" becomes "wrong size".
 */
export const displayReturnReason = (line: Pick<ReturnLine, 'headerReason' | 'lineReasonCode'>): string =>
  firstText(line.headerReason?.replace(/^\s*return:\s*/i, ''), line.lineReasonCode) ?? 'Return';

type Lines = readonly ReturnLine[];

/**
 * Quantities can be fractions, and sums such as 0.1 + 0.2 are not exact in floating point, hence
 * the rounding.
 */
const total = (lines: Lines, field: 'units' | 'restockedUnits') => roundQuantity(sumBy(lines, (line) => line[field]));

const distinct = (texts: (string | null)[]): string[] => [...new Set(texts.filter((text): text is string => !!text))];

/**
 * Map.groupBy keeps the order in which keys first appear, so lines read newest first give groups
 * newest first. A group has at least one line, which is why the cast of `own[0]` holds.
 */
const groupsOf = (lines: Lines, keyOf: (line: ReturnLine) => string) =>
  [...Map.groupBy(lines, keyOf)].map(([key, own]) => ({ key, own, first: own[0] as ReturnLine }));

/**
 * What belongs to the whole return is taken from its first line, and only units are added up.
 * Summing the refund would show a return of 900 with two lines as 1800.
 */
export const buildReturnLog = (lines: Lines) =>
  groupsOf(lines, (line) => line.returnId).map(({ key, own, first }) => {
    const productNames = distinct(own.map((line) => line.productName));
    return {
      id: key,
      originalTransactionId: first.originalTransactionId,
      saleNumber: first.originalTransactionId && orderNumber(first.originalTransactionId, first.originalReference),
      customerName: first.customerName,
      refundMethod: first.refundMethod,
      reason: displayReturnReason(first),
      productsLabel: productNames.join(', '),
      productIds: distinct(own.map((line) => line.productId)),
      productNames,
      barcodes: distinct(own.map((line) => line.barcode)),
      refundAmountCents: first.refundAmountCents,
      clearedDebtCents: first.clearedDebtCents,
      unitCount: total(own, 'units'),
      restockedUnits: total(own, 'restockedUnits'),
      lineCount: own.length,
      createdAt: first.createdAt,
      hasPendingSync: first.hasPendingSync,
    };
  });

export type ReturnLogEntry = ReturnType<typeof buildReturnLog>[number];

/**
 * `count` is the number of lines with that reason, not of returns. It decides the order only where
 * the units are equal.
 */
const tallyReasons = (lines: Lines) =>
  groupsOf(lines, displayReturnReason)
    .map(({ key, own }) => ({ reason: key, count: own.length, units: total(own, 'units') }))
    .sort((a, b) => b.units - a.units || b.count - a.count);

/**
 * Lines without a product id are grouped by name, and those with neither are dropped. A product on
 * two lines of the same return counts once in returnCount, while both lines add to its units.
 */
export const buildProductReturnSummaries = (lines: Lines) =>
  groupsOf(lines, (line) => line.productId || line.productName || '')
    .filter(({ key }) => key)
    .map(({ key, own, first }) => ({
      productKey: key,
      productId: first.productId,
      productName: first.productName || 'Product',
      sku: first.sku,
      barcode: first.barcode,
      returnCount: distinct(own.map((line) => line.returnId)).length,
      units: total(own, 'units'),
      restockedUnits: total(own, 'restockedUnits'),
      reasons: tallyReasons(own),
    }))
    .sort((a, b) => b.units - a.units || b.returnCount - a.returnCount || a.productName.localeCompare(b.productName));

export type ProductReturnSummary = ReturnType<typeof buildProductReturnSummaries>[number];

/** `product` is a product's id, or its name where it has none. */
export const filterReturnLog = (entries: readonly ReturnLogEntry[], query: string, product?: string | null) =>
  entries.filter(
    (entry) =>
      (!product || entry.productIds.includes(product) || entry.productNames.includes(product)) &&
      holdsSearch(
        query,
        entry.customerName,
        entry.reason,
        entry.productsLabel,
        ...entry.barcodes,
        entry.refundMethod,
        entry.saleNumber,
        entry.originalTransactionId,
      ),
  );

/**
 * The reasons are searched as well, so a query can find products by why they came back.
 */
export const filterProductSummaries = (summaries: readonly ProductReturnSummary[], query: string) =>
  summaries.filter(({ productName, sku, barcode, reasons }) =>
    holdsSearch(query, productName, sku, barcode, ...reasons.map(({ reason }) => reason)),
  );
