// Whoever packed an order, handed it over or was paid for it while another till changed it, packed it too or called it
// off has to hear of it.

import { sharedDb } from '#db/connection.ts';
import { listOf, SQL_LIST } from '#db/json-sql.ts';
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { moreThanOwed, readBalance } from '#lib/trade/money/account-balance.ts';
import { decidedRefundTakenBackId } from '#lib/trade/money/ledger-ids.ts';
import { CALLED_OFF } from '#lib/trade/orders/called-off.ts';
import { shortRefundIdForSale } from '#lib/trade/orders/short-supply.ts';
import { sumBy } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { openNotDueCents, openPaidTwiceCents } from '../../money-back/paid-twice.ts';
import { readOrderNumber } from '../../transactions/stored-sale.ts';
import { isCalledOff, readOrderRows } from './order-rows.ts';

/** An order as it was packed here. */
interface Packed {
  /** What the customer gets, by line. */
  goods: string;
  products: string;
  /** The floor, or the van or warehouse that the goods were taken from. */
  places: string;
  missing: number;
  /** For what was missing. */
  cashRefundCents: number;
}

interface Notice {
  title: string;
  message: string;
}

const refused = new Set<string>();

const paidTwice = new Set<string>();

const overpaid = new Map<string, number>();

const packed = new Map<string, Packed & { isSecond: boolean }>();

/** `before`: as it was packed here. A change of the order may have taken its products off since. */
async function readPacked(saleId: string, db: LocalDb, before?: Packed): Promise<Packed> {
  const lines = await db.all<{ id: string; product_id: string | null; supplied: number; missing: number }>(
    `SELECT id, product_id, COALESCE(fulfilled_selected_quantity, quantity) AS supplied, unavailable_selected_quantity AS missing
     FROM sale_items WHERE sale_id = ? AND deleted_at IS NULL ORDER BY id`,
    [saleId],
  );
  const products = before?.products ?? listOf(lines.map((line) => line.product_id));
  // By product, as the ledger has no index for what its rows refer to.
  const places = await db.all<{ id: string }>(
    `SELECT DISTINCT iif(place.id IS NULL OR 'floor' IN (place.code, place.location_type), 'floor', place.id) AS id
     FROM inventory_adjustments moved LEFT JOIN inventory_locations place ON place.id = moved.location_id
     WHERE moved.product_id IN ${SQL_LIST} AND moved.reference_id = ? AND moved.adjustment_type = 'sale' ORDER BY 1`,
    [products, saleId],
  );
  const row = await getRow('transactions', shortRefundIdForSale(saleId), db);
  const isCash = row?.payment_method === 'cash' && !CALLED_OFF.includes(row.payment_status);
  return {
    goods: JSON.stringify(lines.map(({ id, supplied }) => [id, supplied])),
    products,
    places: places.map(({ id }) => id).join(),
    missing: sumBy(lines, (line) => line.missing),
    cashRefundCents: isCash ? Math.abs(row.total_cents) : 0,
  };
}

export const noteRefusedOrder = (saleId: string): void => void refused.add(saleId);

/** The order had been paid when the money that was taken here reached the cloud. */
export const noteOverpaid = (saleId: string, cents: number): void =>
  void overpaid.set(saleId, (overpaid.get(saleId) ?? 0) + cents);

/** The cloud had heard of another till: all the money of a sale was given back there too, or had been paid there. */
export const notePaidTwice = (saleId: string): void => void paidTwice.add(saleId);

/**
 * Call before the pull: until an order has gone up, its rows stay as they were packed. `isSecond`: the cloud had the
 * refund of another till, which stands.
 */
export async function notePackedOrder(saleId: string, db: LocalDb, isSecond = false): Promise<void> {
  const wasSecond = packed.get(saleId)?.isSecond === true;
  packed.set(saleId, { ...(await readPacked(saleId, db)), isSecond: isSecond || wasSecond });
}

async function refusalNotice(saleId: string): Promise<Notice | null> {
  if (!isCalledOff(await readOrderRows(saleId))) return null;
  const title = `Order #${await readOrderNumber(saleId)} was cancelled at another till`;
  if (await openNotDueCents(saleId))
    return {
      title,
      message:
        'Its goods count as back in stock. If they lie packed here, put them back on the shelf. If the customer has the goods, ring them up again.',
    };
  return {
    title,
    message:
      'Any money taken for it here is now the customer’s store credit, and its goods count as back in stock. If they lie packed here, put them back on the shelf. If the customer has the goods, ring them up again and pay with the store credit.',
  };
}

/** Where the customer owes something else, the money has paid that. */
async function overpaidNotice(saleId: string, cents: number): Promise<Notice | null> {
  const { sale } = await readOrderRows(saleId);
  const customer = sale?.customer_id ? await getRow('customers', sale.customer_id) : null;
  const creditCents = Math.min(cents, readBalance(customer?.credit_balance_cents).storeCreditCents);
  if (creditCents === 0) return null;
  return {
    title: `Order #${await readOrderNumber(saleId)} was paid already`,
    message: `${moreThanOwed(creditCents, knownCurrency(sale?.currency))}. It was paid at another till, or by mobile money.`,
  };
}

const ASK_FOR_IT = 'Tell a manager: if both paid the customer, one refund has to come back.';

/** What a till that pays second has handed over in cash is on file; store credit has been taken back. */
async function afterPaidTwice(id: string, currency: string): Promise<string | null> {
  const cents = await openPaidTwiceCents(id);
  if (cents > 0)
    return `${formatCurrency(cents, currency)} went back twice. It stays under Payment issues until somebody says that it came back.`;
  const isTakenBack = await getRow('credit_transactions', decidedRefundTakenBackId(id));
  return isTakenBack ? 'The store credit given here was taken back. If it is spent, the customer owes it.' : null;
}

/** `id`: of the sale, or of a return. */
async function paidTwiceNotice(id: string): Promise<Notice | null> {
  const row = await getRow('transactions', id);
  const returnedId = row && row.total_cents < 0 ? row.payment_ref : null;
  const order = `Order #${await readOrderNumber(returnedId ?? id)}`;
  const rows = await readOrderRows(returnedId ?? id);
  const currency = knownCurrency(rows.sale?.currency);
  const [notDueCents, since] = [await openNotDueCents(id), await afterPaidTwice(id, currency)];
  if (notDueCents) {
    return {
      title: `${order} was paid, changed or cancelled at another till`,
      message: `${formatCurrency(notDueCents, currency)} that was taken for it here was not due. It stays under Payment issues until somebody has given it back.`,
    };
  }
  // It went back with a void.
  if (notDueCents === 0 && !since) return null;
  if (returnedId || isCalledOff(rows)) {
    return {
      title: `${order} was refunded at another till too`,
      message: `The money for it was given back here, but the other till had refunded it already, or a part of it. ${since ?? ASK_FOR_IT}`,
    };
  }
  return {
    title: `${order} was packed at another till`,
    message: [
      'Nothing of it was found here, and the money for it was given back. The other till found goods, so the order goes on. Tell a manager: the customer has to pay again for what they get.',
      since,
    ]
      .filter(Boolean)
      .join(' '),
  };
}

async function changeNotice(saleId: string, before: Packed & { isSecond: boolean }): Promise<Notice | null> {
  const order = `Order #${await readOrderNumber(saleId)}`;
  const [rows, after] = [await readOrderRows(saleId), await readPacked(saleId, sharedDb, before)];
  const money = (cents: number) => formatCurrency(cents, knownCurrency(rows.sale?.currency));
  if (before.isSecond && before.cashRefundCents > 0) {
    const since = await afterPaidTwice(shortRefundIdForSale(saleId), knownCurrency(rows.sale?.currency));
    return {
      title: `${order} was packed at another till too`,
      message: `${money(before.cashRefundCents)} was handed back in cash here, but the other till had refunded what was missing already. ${since ?? ASK_FOR_IT}`,
    };
  }
  if (isCalledOff(rows)) return null;
  const openCents = (await openPaidTwiceCents(shortRefundIdForSale(saleId))) + (await openPaidTwiceCents(saleId));
  if (openCents > 0 && (after.missing === 0 || after.missing < before.missing)) {
    const paid = money(openCents);
    const found =
      before.missing === 0
        ? `Goods were missing there, and ${paid} was given back for them.`
        : after.missing === 0
          ? `Nothing was missing there, and ${paid} was given back here.`
          : `Less was missing there, and ${paid} more was given back here.`;
    return {
      title: `${order} was packed at another till too`,
      message: `${found} It stays under Payment issues until somebody says which is right.`,
    };
  }
  if (before.places !== after.places) {
    return {
      title: `${order} was packed at another till too`,
      message:
        'The other till took its goods from another place, and only the stock there has gone down. Tell a manager: what the customer did not get has to go back, and both places need a count.',
    };
  }
  const excessCents = before.cashRefundCents - after.cashRefundCents;
  const parts = [
    before.goods !== after.goods &&
      'It was packed here as it stood before. The bill and the stock follow the change, so compare the goods with the order. Add what is missing. Put back what is too much, or ring it up if the customer has it.',
    after.missing > before.missing &&
      'More was ordered than was packed here. The customer is not charged for what they did not get: if they still want it, ring it up.',
    excessCents > 0 &&
      `${money(excessCents)} of the cash handed back here was too much: the change had settled it already. It is taken off the customer’s store credit again. If that is spent, they owe it.`,
  ].filter(Boolean);
  return parts.length > 0 ? { title: `${order} was changed at another till`, message: parts.join(' ') } : null;
}

/** One after the other: a notice would replace the one on screen. */
function show([notice, ...others]: Notice[]): void {
  if (notice) showInfo(notice.title, notice.message, () => show(others));
}

/** Call after a pull, which brings what has become of them. */
export async function tellOfOvertakenOrders(): Promise<void> {
  const [refusedIds, paidTwiceIds, packedOrders] = [[...refused], [...paidTwice], [...packed]];
  const overpaidOrders = [...overpaid];
  for (const noted of [refused, paidTwice, packed, overpaid]) noted.clear();
  const notices = [];
  for (const saleId of refusedIds) notices.push(await refusalNotice(saleId));
  for (const [saleId, cents] of overpaidOrders) notices.push(await overpaidNotice(saleId, cents));
  for (const saleId of paidTwiceIds) notices.push(await paidTwiceNotice(saleId));
  for (const [saleId, before] of packedOrders) notices.push(await changeNotice(saleId, before));
  show(notices.filter((notice) => notice !== null));
}
