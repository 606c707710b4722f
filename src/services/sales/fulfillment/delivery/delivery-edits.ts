// The fee of a delivery, who pays it, and its confirmed date.
import { getRow, updateRow } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { dateFromCalendarYmd } from '#lib/calendar/index.ts';
import { nowIso } from '#lib/time.ts';
import { feeChange } from '#lib/trade/money/delivery-fees.ts';
import { leavesOnDate } from '#lib/trade/orders/fulfillment-stage.ts';
import { readMoney } from '#lib/typed-number.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText, type JsonRecord } from '#lib/values.ts';
import { assertCanMutateOffline } from '#services/auth/session/offline-read-only.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { parseTransactionMetadata } from '../../records/sale-metadata.ts';
import {
  assertStands,
  detailsOf,
  inBothStyles,
  type OrderRows,
  readOrderRows,
  stageOf,
  writeOrderChange,
} from '../orders/order-rows.ts';
import { writeSaleTransition } from '../stages/transition.ts';
import {
  type DeliverySettlement,
  getSuggestedDeliveryChargeCents,
  goodsTotalCents,
  normalizeDeliverySettlement,
  parseDeliveryPricingPolicy,
  paymentStatusForSettlement,
} from './delivery-fee.ts';
import { isMarketplaceChannel } from './handover.ts';

/** Null for what is no amount with up to two decimals. An empty field removes the fee. */
export function parseDeliveryFeeText(text: string): number | null {
  const { value, refusal } = readMoney(text);
  return refusal ? null : (value ?? 0);
}

export async function loadSuggestedDeliveryFee(storeId: string, goodsCents: number, db?: LocalDb): Promise<number> {
  const settings = await getRow('store_settings', storeId, db);
  return getSuggestedDeliveryChargeCents(parseDeliveryPricingPolicy(settings?.delivery_pricing_policy), goodsCents);
}

function editOrder(saleId: string, name: string, edit: (db: LocalDb, rows: OrderRows) => Promise<void>) {
  const work = async (db: LocalDb) => {
    await assertCanMutateOffline(db);
    const rows = await readOrderRows(saleId, db);
    if (!rows.sale && !rows.transaction && !rows.order) throw new UserError('Sale not found');
    assertStands(rows);
    await edit(db, rows);
  };
  return withDbTransaction(work, { label: `orderReport:${name}:${saleId}` });
}

const goodsOf = (row: Record<'subtotal_cents' | 'tax_cents' | 'total_cents', number | null>): number =>
  goodsTotalCents({ subtotalCents: row.subtotal_cents, taxCents: row.tax_cents, totalCents: row.total_cents });

function storedFee(rows: OrderRows) {
  const [row, details] = [rows.sale ?? rows.order, detailsOf(rows)];
  return {
    settlement: normalizeDeliverySettlement(row?.delivery_settlement ?? details.deliverySettlement),
    status: row?.delivery_payment_status ?? details.deliveryPaymentStatus,
  };
}

async function writeFee(
  db: LocalDb,
  rows: OrderRows,
  fee: {
    shippingCents?: number;
    shownCents?: number;
    deliverySettlement: DeliverySettlement;
    deliveryPaymentStatus: string;
  },
  changedAtKey: string,
): Promise<void> {
  const { sale, order, transaction } = rows;
  const at = nowIso();
  const columns = {
    ...(fee.shippingCents !== undefined && { shipping_cents: fee.shippingCents }),
    delivery_settlement: fee.deliverySettlement,
    delivery_payment_status: fee.deliveryPaymentStatus,
  };
  const stored = sale ?? order;
  const changed = {
    shippingCents: stored?.shipping_cents === fee.shippingCents ? undefined : fee.shippingCents,
    deliverySettlement: stored?.delivery_settlement === fee.deliverySettlement ? undefined : fee.deliverySettlement,
    deliveryPaymentStatus:
      stored?.delivery_payment_status === fee.deliveryPaymentStatus ? undefined : fee.deliveryPaymentStatus,
  };
  const now = { at, by: useAuthStore.getState().user?.id ?? null };
  const taken = stored && feeChange(transaction?.metadata, stored, { ...stored, ...columns }, now);
  const goods = transaction ? goodsOf(transaction) : undefined;
  if (transaction) await updateRow('transactions', rows.id, { total_cents: goods, total_amount_cents: goods }, db);
  await writeOrderChange(db, rows, {
    at,
    upload: true,
    details: {
      ...inBothStyles({ ...changed, orderTotalCents: goods }),
      [changedAtKey]: at,
      // Others may change the fee unheard: the cloud can't know what came in here, or went back.
      ...(taken && {
        feesTaken: taken.feesTaken,
        fee_taken_cents: taken.cents,
        fee_paid_cents: taken.inAllCents,
      }),
    },
    sale: { ...columns, ...(sale && { total_cents: goodsOf(sale) }) },
    order: { ...columns, ...(order && { total_cents: goodsOf(order) }) },
    opened: { shipping_cents: fee.shownCents },
  });
}

/** A fee on an order that has no settlement yet is the outlet's to collect. `shownCents` stood there before it was typed. */
export const saveDeliveryFee = (saleId: string, shippingCents: number, shownCents?: number): Promise<void> =>
  editOrder(saleId, 'deliveryCharge', (db, rows) => {
    const { settlement, status } = storedFee(rows);
    const deliverySettlement = settlement === 'unset' ? 'store_collect' : settlement;
    // What was collected does not cover a fee that is raised since.
    const isRaised = shippingCents > ((rows.sale ?? rows.order)?.shipping_cents ?? 0);
    const deliveryPaymentStatus = paymentStatusForSettlement(deliverySettlement, isRaised ? null : status);
    const fee = { shippingCents, shownCents, deliverySettlement, deliveryPaymentStatus };
    return writeFee(db, rows, fee, 'deliveryChargeUpdatedAt');
  });

export const setDeliverySettlement = (
  saleId: string,
  deliverySettlement: Exclude<DeliverySettlement, 'unset'>,
  { markCollected = false } = {},
): Promise<void> =>
  editOrder(saleId, 'deliverySettlement', (db, rows) => {
    const deliveryPaymentStatus = markCollected
      ? 'collected'
      : paymentStatusForSettlement(deliverySettlement, storedFee(rows).status);
    return writeFee(db, rows, { deliverySettlement, deliveryPaymentStatus }, 'deliverySettlementUpdatedAt');
  });

/** When the order is to arrive, as it was proposed or confirmed last. */
export const promisedDelivery = async (saleId: string, db?: LocalDb): Promise<string | null> => {
  const details = detailsOf(await readOrderRows(saleId, db));
  return firstText(details.expectedDeliveryAt, details.expected_delivery_at);
};

/** What a confirmation adds to the metadata. The date that was first proposed stays. */
const buildLockedDeliveryMetadata = (stored: JsonRecord, date: string): JsonRecord =>
  inBothStyles({
    expectedDeliveryAt: date,
    proposedDeliveryAt:
      firstText(stored.proposedDeliveryAt, stored.proposed_delivery_at, stored.expectedDeliveryAt) ?? date,
    confirmedDeliveryAt: date,
    deliveryDateLocked: true,
  });

/** Locks noon of `day` (2026-03-05), and sends a packed order out. */
export const confirmDeliveryDate = (saleId: string, day: string, actorId: string | null): Promise<void> =>
  editOrder(saleId, 'lockDeliveryDate', async (db, rows) => {
    const [at, date] = [nowIso(), dateFromCalendarYmd(day).toISOString()];
    // By this time the cloud tells a changed date from the copy of a till that has not heard of it.
    const details = { ...buildLockedDeliveryMetadata(detailsOf(rows), date), deliveryDateUpdatedAt: at };
    await writeOrderChange(db, rows, { at, upload: true, details, order: { expected_delivery_at: date } });

    // A marketplace order goes out only through the cloud, which makes the buyer's code.
    const isMarketplace = isMarketplaceChannel(parseTransactionMetadata(rows.transaction?.metadata).saleChannel);
    const storeId = (rows.sale ?? rows.transaction)?.store_id;
    const stage = stageOf(rows);
    if (storeId && !isMarketplace && stage && leavesOnDate(stage))
      await writeSaleTransition({ saleId, storeId, actorId, stage: 'shipped', push: { kind: 'outbox' } }, db);
  });
