// Records how much of each line is really supplied. An order is decided once, before its stock is taken.
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { codedError, hasErrorCode } from '#lib/error-codes.ts';
import { nowIso } from '#lib/time.ts';
import { missingLineId } from '#lib/trade/goods/movement-ids.ts';
import { codShortSupplyCreditIdForSale } from '#lib/trade/money/ledger-ids.ts';
import {
  type MoneyBack,
  moneyBack,
  offAccountCents,
  owedAfterwards,
  refundCents,
} from '#lib/trade/money/money-back.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { NOTHING_SUPPLIED, SHORT_SUPPLY_NOTE, voidedNotes } from '#lib/trade/orders/order-notes.ts';
import { planShortSupply } from '#lib/trade/orders/short-supply.ts';
import { UserError } from '#lib/user-error.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { recordCreditTransaction } from '#services/customers/ledger/ledger.ts';
import { recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { reconcileCodShortSupplyCredit } from '../../allocations/short-supply-credit.ts';
import { readDeliveryFieldsFromSource } from '../../delivery-fields.ts';
import { readSaleMoney } from '../../money-back/read-sale-money.ts';
import { type CashFrom, fromDrawer } from '../../money-back/words.ts';
import { salesService } from '../../records/sales-service.ts';
import type { SalesDetail } from '../../records/types.ts';
import type { RefundTender } from '../../returns/refund-tender.ts';
import { bookShortRefund, handedBack, readShortRefund } from '../../returns/short-refund.ts';
import { SALE_TABLES } from '../../transactions/stored-sale.ts';
import {
  assertStands,
  detailsOf,
  inBothStyles,
  ORDER_TABLES,
  readOrderRows,
  stageOf,
  writeOrderChange,
} from '../orders/order-rows.ts';

/**
 * Quantities are in the unit the line was sold in, not in base units: a line of 3 cartons with 2
 * on the shelf says 2, whatever a carton holds. itemId is the id of the sale line and not of the
 * product, so a product sold on two lines is counted on each.
 */
export interface ShortPickLine {
  itemId: string;
  fulfilledSelectedQuantity: number;
  shortReason?: string | null;
}

/**
 * The online flag matters to a marketplace order alone, which is refused without a connection.
 * Other orders are decided in the local database.
 */
interface ShortPick {
  saleId: string;
  storeId: string;
  actorId: string | null;
  lines: readonly ShortPickLine[];
  isMarketplace: boolean;
  online: boolean;
}

/** How the money for what is missing goes back. */
export interface ShortPickRefund {
  saleId: string;
  back: MoneyBack;
  /**
   * Null when nothing was booked with the decision: no money to hand back, an order of which
   * nothing ships, or a marketplace order, whose refund waits for a later step.
   */
  tender: RefundTender | null;
  otherDebtCents?: number;
  /** Afterwards. */
  owesCents?: number;
  cashFrom?: CashFrom;
}

export interface ShortPickQuote {
  isMarketplace: boolean;
  isShort: boolean;
  /** When nothing does, the order is cancelled. */
  anythingShips: boolean;
  prepaid: boolean;
  /**
   * The part that is handed back. It is 0 too when a refund was to be booked here and
   * bookShortRefund returned no tender for it.
   */
  refundCents: number;
  /**
   * What is still owed after the shortage: with 8000 cents owed and 3000 of them lifted by the
   * missing goods, 5000.
   */
  remainingDueCents: number;
  /** Null when all is there, or another till has given the money back. */
  refund: ShortPickRefund | null;
}

type Plan = ReturnType<typeof planShortSupply>;

const DECIDED_ALREADY = 'SHORT_PICK_DECIDED';

/** Of a failed short pick: by a colleague, or by this till, whose answer was lost. Some clouds send only the words. */
export const isDecidedAlready = (error: unknown): boolean =>
  hasErrorCode(error, DECIDED_ALREADY) || /already has a short-pick decision/i.test(reportOf(error));

/**
 * Claims each line in full, in its selling unit. A line with selectedQuantity 2 and quantity 24
 * says 2; one without a selected quantity says 24.
 */
export const buildFullSupplyLines = (
  items: readonly { id: string; quantity: number; selectedQuantity?: number | null }[],
): ShortPickLine[] =>
  items.map((item) => ({ itemId: item.id, fulfilledSelectedQuantity: item.selectedQuantity ?? item.quantity }));

/**
 * Null on a line means undecided, while 0 is a decision that nothing of it was there. One decided
 * line is enough to refuse the whole order, since a second decision would credit and restock on
 * top of the first.
 */
async function readUndecided({ storeId, saleId }: ShortPick, db?: LocalDb): Promise<SalesDetail> {
  const sale = await salesService.getSaleDetail(storeId, saleId, db);
  if (!sale) throw new UserError('Sale not found');
  if (sale.items.some((item) => item.fulfilledSelectedQuantity !== null))
    throw codedError(DECIDED_ALREADY, 'This order already has a short-pick decision.');
  return sale;
}

/** A colleague may have ended the order while somebody looked for its goods. */
async function assertNotEnded(saleId: string, db: LocalDb): Promise<void> {
  // Read through the transaction's own handle, so the stage that is checked is the one that the
  // decision is then written over.
  const rows = await readOrderRows(saleId, db);
  assertStands(rows);
  if (DELIVERED.includes(stageOf(rows))) throw new UserError('This order was delivered.');
}

/** What went through the customer's account for goods that they will not get: debt, a cheque, or store credit. */
async function creditAccount(db: LocalDb, sale: SalesDetail, cents: number, recordedBy: string | null) {
  // Cash on delivery takes its own path, which works from the sale id and ignores the cents passed
  // in.
  if (sale.paymentMethod === 'cod') return reconcileCodShortSupplyCredit(sale.id, db);
  const id = codShortSupplyCreditIdForSale(sale.id);
  // The credit's id is derived from the sale, so a second run finds the row and adds nothing. A
  // sale without a customer has no account to credit.
  if (!sale.customerId || cents === 0 || (await getRow('credit_transactions', id, db))) return;
  const entry = { id, transactionId: sale.id, notes: SHORT_SUPPLY_NOTE, recordedBy };
  // The sign is turned: 1500 cents of missing goods go to the ledger as -1500.
  return recordCreditTransaction(sale.customerId, sale.storeId, -cents, 'adjustment', entry, db);
}

/** A batch may have taken the whole order's stock before anybody looked at the shelf. */
async function putBackMissingGoods(db: LocalDb, sale: SalesDetail, plan: Plan, adjustedBy: string | null) {
  const details = detailsOf(await readOrderRows(sale.id, db));
  const source = readDeliveryFieldsFromSource(details);
  // Nothing to put back while the stock is untaken. The later capture reads the supplied quantity
  // of each line, so it leaves the missing goods out by itself.
  if (!source.stock_captured_at) return;
  for (const [index, { id, productId, conversionFactor }] of sale.items.entries()) {
    // Positive, in base units: 2 missing cartons of 12 put back 24. Plan lines are matched to sale
    // items by position, so both lists must keep the same order.
    const delta = (plan.lines[index]?.unavailable_selected_quantity ?? 0) * conversionFactor;
    // Two tills may both find the goods missing.
    const adjustmentId = missingLineId(id);
    if (!productId || delta === 0 || (await getRow('inventory_adjustments', adjustmentId, db))) continue;
    const movement = {
      adjustmentId,
      storeId: sale.storeId,
      productId,
      delta,
      adjustedBy,
      locationId: source.fulfillment_source_location_id,
      skipFloorInventory: details.fulfillment_source_type !== 'floor',
      reason: 'Short supply: not packed',
      referenceType: 'sale',
      referenceId: sale.id,
    };
    await recordInventoryAdjustment({ ...movement, adjustmentType: 'correction' }, { db });
  }
}

/**
 * Writes the lines first, then the order, then the account and the stock, and last the cancelling.
 * It must run inside the caller's transaction, or a failure halfway would leave a decided order
 * without its credit or its goods.
 */
async function record(db: LocalDb, pick: ShortPick, sale: SalesDetail, plan: Plan, accountCents: number) {
  const { saleId, actorId, isMarketplace } = pick;
  const at = nowIso();
  // The same values go to both tables under the same line id, so the sale and the order agree on
  // what was supplied.
  for (const line of plan.lines) {
    await updateRow('sale_items', line.id, { ...line, updated_at: at }, db);
    await updateRow('order_items', line.id, { ...line, updated_at: at }, db);
  }
  const { short } = plan;
  const order = isMarketplace ? { short_supply_goods_cents: short.short_supply_goods_cents } : undefined;
  const details = { shortPick: { lines: pick.lines, decidedBy: actorId, decidedAt: at } };
  // A marketplace decision has already been posted to the cloud by commitShortPick, so this change
  // is not uploaded a second time.
  const change = { at, details, sale: short, order, upload: !isMarketplace };
  await writeOrderChange(db, await readOrderRows(saleId, db), change);
  // Account and stock are corrected here only for orders outside the marketplace, and only when
  // something is missing.
  if (!isMarketplace && plan.isShort) {
    await creditAccount(db, sale, accountCents, actorId);
    await putBackMissingGoods(db, sale, plan, actorId);
  }
  if (plan.anythingShips) return;

  // The cloud draws the same conclusion from the lines.
  await writeOrderChange(db, await readOrderRows(saleId, db), {
    at,
    details: inBothStyles({ fulfillmentStatus: 'cancelled' }),
    sale: { fulfillment_status: 'cancelled', lifecycle_status: 'cancelled' },
    order: { fulfillment_status: 'cancelled', status: 'cancelled' },
    upload: false,
  });
  const notes = voidedNotes(sale.notes, NOTHING_SUPPLIED);
  await updateRow('transactions', saleId, { payment_status: 'cancelled', outcome: 'voided', notes }, db);
}

/**
 * Called with each step of a marketplace order from "packed" on, not with the decision: the cloud may have taken that
 * while its answer was lost, or from another till.
 */
export async function refundMarketplaceShortage(
  db: LocalDb,
  { saleId, storeId, actorId }: Pick<ShortPick, 'saleId' | 'storeId' | 'actorId'>,
): Promise<void> {
  // The refund is booked only while none is recorded for the sale, so calling this at several
  // steps still pays back once.
  const { refundedCents, back } = await readShortRefund(saleId, db);
  if (refundedCents === 0 && refundCents(back) > 0)
    await bookShortRefund(db, { storeId, saleId, cashierId: actorId, back });
}

/**
 * A marketplace order is decided by the cloud first and then written here; if the post fails, the
 * local rows stay untouched. Any other order is checked, decided and refunded within one local
 * transaction.
 */
export async function commitShortPick(pick: ShortPick): Promise<{ quote: ShortPickQuote }> {
  const { saleId, storeId, lines, isMarketplace } = pick;
  if (isMarketplace && !pick.online) throw new UserError('Connect to short-pick a marketplace order.');
  await assertCanMutateOffline();
  // Read before the post and reused afterwards. A fresh read inside the transaction could already
  // hold the cloud's decision and would then be refused as decided.
  const asked = isMarketplace ? await readUndecided(pick) : null;
  if (asked) await apiClient.post(apiPath`/orders/${saleId}/short-pick`, { store_id: storeId, lines });

  const decide = async (db: LocalDb): Promise<ShortPickQuote> => {
    if (!asked) await assertNotEnded(saleId, db);
    const sale = asked ?? (await readUndecided(pick, db));
    const plan = planShortSupply({ total_cents: sale.totalCents, tax_cents: sale.taxCents }, sale.itemRows, lines);
    const { isShort, anythingShips } = plan;
    // Read before record writes the shortage and perhaps cancels the sale, so that the split of
    // the money starts from what was paid and owed until now.
    const money = await readSaleMoney(saleId, db);
    const back = moneyBack(money, 'shortPick', plan.short.short_supply_goods_cents);
    await record(db, pick, sale, plan, offAccountCents(money, back));
    const cents = refundCents(handedBack(back));
    const account = {
      otherDebtCents: money.otherDebtCents,
      owesCents: owedAfterwards(money, back),
      cashFrom: fromDrawer(money),
    };
    // A cancelled order leaves the takings whole. A marketplace order is refunded once it is packed.
    const isToBook = cents > 0 && anythingShips && !isMarketplace;
    // Booked in the same transaction as the decision, so neither is kept without the other. With
    // no tender returned, the quote reports a refund of 0 cents and no refund details.
    const tender = isToBook ? await bookShortRefund(db, { storeId, saleId, cashierId: pick.actorId, back }) : null;
    return {
      isMarketplace,
      isShort,
      anythingShips,
      prepaid: sale.buyerPaid,
      refundCents: isToBook && !tender ? 0 : cents,
      remainingDueCents: money.owedCents - back.owed,
      refund: isShort && !(isToBook && !tender) ? { saleId, back, tender, ...account } : null,
    };
  };
  const _changed = [...ORDER_TABLES, ...SALE_TABLES, 'order_items'] as const;
  const label = `commitShortPick:${saleId}`;
  return { quote: await withDbTransaction(decide, { reason: 'short-pick', label }) };
}
