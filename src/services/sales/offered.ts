// Offered to callers to come: what a payment covers, which tenders an outlet takes, and texts about a sale.
import { withLocalDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import type { Row } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { formatCurrency } from '#lib/money.ts';
import { cartSum, type decomposeLine, mergeComponentAmounts } from '#lib/trade/money/tax.ts';
import { asRecord, asRecords, firstNumber, sumBy, toggled } from '#lib/values.ts';
import { isPaymentFollowUpTicket, PAYMENT_FOLLOW_UP_STATUS_KEYS, type PaymentState } from './allocations/follow-up.ts';
import { loadSaleLinkedLedgerBySale } from './allocations/linked-ledger.ts';
import type { DeliveryPricingPolicy } from './fulfillment/delivery/delivery-fee.ts';
import { isPartPaidMoneyLabel, PART_PAID_MONEY_LABEL } from './part-paid.ts';
import {
  getStorePaymentOverrideRaw,
  methodsKey,
  readCache,
  resolveStoreLedgerEnabled,
} from './payments/policy/policy.ts';
import {
  type PosPaymentMethod,
  type PosPaymentPolicy,
  parseStorePaymentOverride,
  posMethodsIn,
  resolveEffectiveLedger,
  type StorePaymentOverride,
} from './payments/policy/policy-rules.ts';
import { type SaleOrigin, saleOriginIconName, saleOriginLabel } from './sale-origin.ts';
import { type TransactionWithItems, withItems } from './transactions/stored-sale.ts';

export const PAYMENT_FOLLOW_UP_DEFAULT_STATUSES: readonly string[] = PAYMENT_FOLLOW_UP_STATUS_KEYS;

export const PAYMENT_FOLLOW_UP_QUICK_DATE_PRESETS = ['today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;

/**
 * Adds 'all' for pickers that may lift the limit on dates; the quick presets leave it out.
 */
export const PAYMENT_FOLLOW_UP_DATE_PRESETS = ['all', ...PAYMENT_FOLLOW_UP_QUICK_DATE_PRESETS] as const;

export const filterPaymentFollowUpQueueOrders = <T extends PaymentState>(orders: readonly T[]): T[] =>
  orders.filter(isPaymentFollowUpTicket);

/**
 * No status chosen means the default ones, not an empty result. The spread hands out a new array,
 * so a caller can change it without touching the shared defaults.
 */
export const paymentFollowUpStatusFilter = (statuses: readonly string[]): string[] => [
  ...(statuses.length > 0 ? statuses : PAYMENT_FOLLOW_UP_DEFAULT_STATUSES),
];

export const togglePaymentStatusFilter = (statuses: readonly string[], status: string): string[] =>
  toggled(statuses, status);

/**
 * A split payment hides the detail even when something is selected.
 */
export const shouldShowPaymentPhoneDetail = (isSplit: boolean, selection: unknown): boolean =>
  !isSplit && Boolean(selection);

/**
 * Sales for which nothing was collected are missing from the map, so a lookup must treat undefined
 * as 0.
 */
export async function loadLinkedCreditPaidCentsBySale(saleIds: Iterable<string>): Promise<Map<string, number>> {
  const ledgers = [...(await loadSaleLinkedLedgerBySale(saleIds))];
  return new Map(ledgers.filter(([, of]) => of.collectedCents > 0).map(([id, of]) => [id, of.collectedCents]));
}

/**
 * Only applied allocations count, whatever the case of their status. Negative amounts reduce the
 * sum, but not below 0: 500 and -700 give 0. A sale without such rows has no entry.
 */
export async function loadAppliedAllocationCentsBySale(saleIds: Iterable<string>, db?: LocalDb) {
  const read = (db: LocalDb) =>
    db.all<{ sale_id: string; cents: number }>(
      `SELECT sale_id, MAX(0, SUM(amount_cents)) AS cents FROM payment_allocations
     WHERE sale_id IN ${SQL_LIST} AND deleted_at IS NULL AND lower(status) = 'applied' GROUP BY sale_id`,
      [listOf(saleIds)],
    );
  const sums = await withLocalDb(read, db);
  return new Map(sums.map(({ sale_id, cents }) => [sale_id, cents]));
}

/**
 * Turns the missing entry of a sale without applied allocations into 0.
 */
export const sumAppliedAllocationsForSale = async (saleId: string, db?: LocalDb): Promise<number> =>
  (await loadAppliedAllocationCentsBySale([saleId], db)).get(saleId) ?? 0;

/**
 * Unlike the sums above, this takes allocations of every status as long as they are not deleted.
 * The set folds several allocations of one credit transaction into one id.
 */
export async function creditTransactionIdsWithAllocations(saleId: string, db?: LocalDb): Promise<Set<string>> {
  const sql = 'SELECT credit_transaction_id AS id FROM payment_allocations WHERE sale_id = ? AND deleted_at IS NULL';
  return new Set((await withLocalDb((db) => db.all<{ id: string }>(sql, [saleId]), db)).map(({ id }) => id));
}

export const FISCAL_INBOX_REPORT_ID = 'fiscal_inbox';

/**
 * The array works as a filter for `JSON.stringify`: other keys are left out, and these come in
 * this order however the policy was built, so equal policies give equal text.
 */
export const stringifyDeliveryPricingPolicy = (policy: DeliveryPricingPolicy): string =>
  JSON.stringify(policy, ['mode', 'flat_fee_cents', 'free_delivery_threshold_cents']);

/**
 * A part payment outranks whatever the status says, as the status alone would hide that money is
 * still owed.
 */
export const paymentStatusTextWithPartial = (
  moneyStatusLabel: string | null | undefined,
  statusText: string,
): string => (isPartPaidMoneyLabel(moneyStatusLabel) ? PART_PAID_MONEY_LABEL : statusText);

/**
 * The order of the tests matters. An open balance on a part-paid sale is told first, even if the
 * store has received money; once the balance is 0, the sale falls through to the other texts.
 */
export function salePaymentHeroSubtext(sale: {
  partPaid: boolean;
  balanceDueCents: number;
  storeReceived: boolean;
  buyerPaid: boolean;
}): string {
  if (sale.partPaid && sale.balanceDueCents > 0) return `${PART_PAID_MONEY_LABEL} — balance still owed on this order.`;
  if (sale.storeReceived) return 'Paid in full.';
  return sale.buyerPaid ? 'Escrow hold active.' : 'Buyer has not paid yet.';
}

/**
 * For callers that already hold the policy; the override is passed raw and weighed against it by
 * `resolveEffectiveLedger`. The `resolveStoreLedger…` functions below start from a store id
 * instead.
 */
export const isLedgerChequeEnabled = (policy: PosPaymentPolicy, rawOverride: unknown): boolean =>
  resolveEffectiveLedger(policy, rawOverride).includes('cheque');

export const isLedgerMomoEnabled = (policy: PosPaymentPolicy, rawOverride: unknown): boolean =>
  resolveEffectiveLedger(policy, rawOverride).includes('mobile_money');

/**
 * Null stands for nothing usable in the cache, whether there is no entry or it names no known
 * method, so a caller can't mistake it for a store that takes no tender.
 */
export async function getCachedStorePaymentMethods(storeId: string): Promise<PosPaymentMethod[] | null> {
  const methods = posMethodsIn(asRecord(await readCache(methodsKey(storeId))).methods);
  return methods.length > 0 ? methods : null;
}

export const getStorePaymentOverride = async (storeId: string, db?: LocalDb): Promise<StorePaymentOverride> =>
  parseStorePaymentOverride(await getStorePaymentOverrideRaw(storeId, db));

/**
 * Null means that the store names no methods of its own. An empty list in the override is treated
 * the same, not as a ban on all of them.
 */
export async function getStorePosPaymentOverride(storeId: string): Promise<PosPaymentMethod[] | null> {
  const { methods } = await getStorePaymentOverride(storeId);
  return methods.length > 0 ? methods : null;
}

export const resolveStoreLedgerChequeEnabled = async (storeId: string): Promise<boolean> =>
  (await resolveStoreLedgerEnabled(storeId)).includes('cheque');

export const resolveStoreLedgerMomoEnabled = async (storeId: string): Promise<boolean> =>
  (await resolveStoreLedgerEnabled(storeId)).includes('mobile_money');

/**
 * Whole cents, and neither the subtotal nor the tax falls below 0.
 */
export interface ReceiptTaxSummary {
  subtotalCents: number;
  taxCents: number;
  components: { code: string; name: string; cents: number }[];
}

/**
 * Tax details may sit in their own fields or in `metadata`; the fields win where both are filled.
 */
interface TaxedTransaction {
  total_amount_cents: number;
  items?: unknown;
  tax_cents?: number | null;
  tax_breakdown?: unknown;
  metadata?: unknown;
}

/** A recorded tax holds, even one of 0; only without one is it worked out. */
export function buildReceiptTaxSummary(transaction: TaxedTransaction): ReceiptTaxSummary {
  const { total_amount_cents: total } = transaction;
  const meta = asRecord(transaction.metadata);
  // Each component is rounded before the filter, so one of 0.4 cents becomes 0 and gets no line on
  // the receipt.
  const components = mergeComponentAmounts(asRecord(transaction.tax_breakdown ?? meta.tax_breakdown).components)
    .map(({ code, name, cents }) => ({ code, name, cents: Math.round(cents) }))
    .filter(({ cents }) => cents > 0);
  const itemsSum = sumBy(asRecords(transaction.items), (item) => firstNumber(item.subtotal_cents) ?? 0);
  // `??` lets a recorded 0 stand, while `||` passes a component sum of 0 on to the last resort,
  // the gap between total and items. With a total of 1180, items of 1000 and nothing recorded, the
  // tax is 180.
  const tax =
    firstNumber(transaction.tax_cents, meta.tax_cents) ??
    (sumBy(components, ({ cents }) => cents) || Math.max(0, total - itemsSum));
  const subtotal = firstNumber(meta.subtotal_cents) ?? 0;
  // A recorded subtotal is used only above 0; otherwise it is the total less the tax, 1180 - 180 =
  // 1000 in the same example.
  return {
    subtotalCents: subtotal > 0 ? Math.round(subtotal) : Math.max(0, total - tax),
    taxCents: Math.max(0, Math.round(tax)),
    components,
  };
}

export const SALE_ORIGIN_FILTER_GROUP_LABEL = 'Van or Till';

export const saleOriginDisplay = (origin: SaleOrigin) => ({
  label: saleOriginLabel(origin),
  iconName: saleOriginIconName(origin),
});

/**
 * `rate` is a fraction, not a percentage: 1000 at 0.18 shows as 1180. With tax off or a rate of 0
 * the price comes back as it was, without rounding.
 */
export const calculateDisplayPriceFromPreTax = (preTaxCents: number, rate: number, enabled: boolean): number =>
  enabled && rate > 0 ? Math.round(preTaxCents * (1 + rate)) : preTaxCents;

export const calculateCartSubtotal = cartSum('preTaxAmount');

/**
 * Several components are listed by name and amount without a rate. With one or none, the overall
 * rate is shown, so 0.075 reads as 7.50%.
 */
export function formatTaxInfo(tax: ReturnType<typeof decomposeLine>, currency: string): string {
  if (!tax.taxEnabled) return 'Tax disabled (0%)';
  if (tax.components.length > 1) {
    return tax.components.map(({ name, cents }) => `${name}: ${formatCurrency(cents, currency)}`).join(' · ');
  }
  return `Tax (${(tax.taxRate * 100).toFixed(2)}%): ${formatCurrency(tax.taxAmount, currency)}`;
}

/** Newest first, from every outlet on the device, deleted ones too. */
export function getTransactionsByCustomer(customerId: string, limit = 50, offset = 0): Promise<TransactionWithItems[]> {
  const sql = `SELECT * FROM transactions WHERE customer_id = ? ORDER BY created_at DESC LIMIT ${limit} OFFSET ?`;
  // The rows are read first, then `withItems` completes them over the same connection.
  return withLocalDb(async (db) => withItems(db, await db.all<Row<'transactions'>>(sql, [customerId, offset])));
}

export { ordersParentMatchRoutes } from './fulfillment/delivery/mode.ts';
export { confirmPosCodPaymentLocally } from './fulfillment/settlement.ts';
export { getCommerceSalesAggregatePhase } from './sync-capabilities.ts';
export { hasSweptOrphanedLocalWrites } from './transactions/outbox-sweep.ts';
