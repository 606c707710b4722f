// A booked order is changed in the cloud, which prices it and moves the difference on the customer's account.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { listOf as idList, SQL_LIST } from '#db/json-sql.ts';
import { getRow, updateRow, upsertRows } from '#db/rows.ts';
import { withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { reportOf } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { isEqual } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { isDeviceOffline } from '#services/cloud/api-failures.ts';
import { apiPath } from '#services/cloud/api-request.ts';
import { checked, flag, listOf, numeric, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { SALE_ENTITY_TYPES, saleMirrorEntityIds } from '#services/outbox/entity.ts';
import { hasOpenOutbox } from '#services/outbox/queries.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { salesService } from '../records/sales-service.ts';

/**
 * Thrown in three cases: the sale still waits in the outbox, the cloud does not know the order and
 * no usable copy is here, or a save meets either of these.
 */
export const BOOKING_EDIT_SYNCING_MESSAGE = 'This order is still syncing. Try again in a moment.';
const BOOKING_CHANGED_MESSAGE = 'Somebody else has changed this order meanwhile. Look through it again, then save.';
export const OFFLINE_BOOKING_EDIT_NOTE = "You're offline. Go online to edit this order.";

/**
 * A price for the public that is missing or null reads as 0, and a missing conversion factor as 1,
 * so that base quantities can be multiplied without a check.
 */
const Product = v.object({
  product_id: textOrNull,
  product_name: textOrNull,
  unit_price_cents: numeric,
  public_unit_price_cents: v.nullish(numeric, 0),
  conversion_factor: v.nullish(numeric, 1),
  min_sell_quantity: numericOrNull,
  max_sell_quantity: numericOrNull,
  is_fractional: flag,
  tax_exempt: flag,
  selected_uom_id: textOrNull,
  selected_uom_name: textOrNull,
  selected_uom_abbreviation: textOrNull,
});
/**
 * Parses the cloud's lines and the local rows alike. A required field added here must therefore
 * exist in both, or opening an order from the local copy fails.
 */
const Item = v.object({ ...Product.entries, id: v.string(), quantity: numeric, subtotal_cents: numeric });
const Totals = v.object({ subtotal_cents: numeric, tax_cents: numeric, total_cents: numeric });
const Context = v.looseObject({ items: listOf(Item), products: listOf(Product), totals: Totals });
const Saved = v.looseObject({
  items: listOf(Item),
  totals: Totals,
  to_debt_cents: v.nullish(numeric, 0),
  to_store_credit_cents: v.nullish(numeric, 0),
});

export type BookingProduct = v.InferOutput<typeof Product>;
export type BookingItem = v.InferOutput<typeof Item>;
/**
 * readOnly is no part of the reply; loadRepBookingEditContext sets it according to where the copy
 * came from.
 */
export type BookingEditContext = v.InferOutput<typeof Context> & { readOnly: boolean };

/**
 * Takes the product and then the selected unit. A line without a selected unit gets the rules of
 * the product's base unit.
 */
const SELL_RULES = `SELECT stack.min_sell_quantity, stack.max_sell_quantity, stack.is_fractional
  FROM product_uom_stacks stack JOIN products product ON product.id = stack.product_id
  WHERE product.id = ? AND stack.uom_id = COALESCE(?, product.base_uom_id) AND stack.deleted_at IS NULL`;

function readLocalCopy(storeId: string, orderId: string, db?: LocalDb) {
  return withLocalDb(async (db) => {
    const order = await salesService.getSaleDetail(storeId, orderId, db);
    // An order without lines counts as not there, and localCopy turns the null into a message for
    // the user.
    if (!order?.itemRows.length) return null;
    const items: BookingItem[] = [];
    for (const line of order.itemRows) {
      const rules = await db.first<object>(SELL_RULES, [line.product_id, line.selected_uom_id]);
      // The stack's rules are spread after the line, so they win over columns of the same name.
      // The quantity is the one in the selected unit where the line has it. Parsing drops the
      // columns that Item does not name.
      items.push(v.parse(Item, { ...line, ...rules, quantity: line.selected_quantity ?? line.quantity }));
    }
    const totals = { subtotal_cents: order.subtotalCents, tax_cents: order.taxCents, total_cents: order.totalCents };
    return { items, products: [], totals };
  }, db);
}

export async function loadRepBookingEditContext(
  storeId: string,
  orderId: string,
  db?: LocalDb,
): Promise<BookingEditContext> {
  // The flag also picks the message when there is no copy: go online for a read-only one, wait for
  // the sync otherwise.
  async function localCopy(readOnly: boolean) {
    const copy = await readLocalCopy(storeId, orderId, db);
    if (!copy) throw new UserError(readOnly ? OFFLINE_BOOKING_EDIT_NOTE : BOOKING_EDIT_SYNCING_MESSAGE);
    return { ...copy, readOnly };
  }
  if (!(await isOnline())) return localCopy(true);
  try {
    // The request is not awaited here but handed to checked inside the try, so a failed call and a
    // reply of the wrong shape both reach the catch.
    const reply = apiClient.get(apiPath`/orders/${orderId}/booking-edit-context?store_id=${storeId}`);
    return { ...(await checked(Context, reply)), readOnly: false };
  } catch (error) {
    // The connection can drop after isOnline has said yes. That ends like being offline from the
    // start, with a read-only copy.
    if (isDeviceOffline(error)) return localCopy(true);
    // An order the cloud does not know, told by status or by words, is read from this device and
    // stays open for editing. Every other failure goes on to the caller.
    if (hasApiStatus(error, 404) || /booked order not found/i.test(reportOf(error))) return localCopy(false);
    throw error;
  }
}

/** Versions stay as they are, so that the cloud's whole rows replace these with the next sync. */
async function adopt(db: LocalDb, orderId: string, { items, totals }: v.InferOutput<typeof Saved>): Promise<void> {
  // Read before the updates below, because the customer's purchases need the old total. The
  // transactions row stands in where sales has none.
  const before = (await getRow('sales', orderId, db)) ?? (await getRow('transactions', orderId, db));
  const updated_at = nowIso();
  await updateRow('sales', orderId, { ...totals, updated_at }, db);
  await updateRow('transactions', orderId, { ...totals, total_amount_cents: totals.total_cents, updated_at }, db);
  // Both tables hold the order's lines and differ in the column that names the order, so each gets
  // the same treatment.
  for (const [table, parent] of [
    ['transaction_items', 'transaction_id'],
    ['sale_items', 'sale_id'],
  ] as const) {
    // The reply lists all lines that remain. Whatever else is stored for the order was taken off
    // it and goes.
    await db.run(`DELETE FROM ${table} WHERE ${parent} = ? AND id NOT IN ${SQL_LIST}`, [
      orderId,
      idList(items.map(({ id }) => id)),
    ]);
    for (const item of items) {
      // Three boxes with a factor of 12 are stored as 3 selected and 36 base units.
      const counts = { selected_quantity: item.quantity, base_quantity: item.quantity * item.conversion_factor };
      // The stored row comes first and the reply over it, so columns the cloud did not send keep
      // their values. A line that is new here starts from the reply alone.
      const line = { ...(await getRow(table, item.id, db)), ...item, ...counts, updated_at };
      await upsertRows(table, [{ ...line, [parent]: orderId }], db);
    }
  }
  // Adds the difference: an order that went from 5000 to 4200 takes 800 off, and the sum stops at
  // zero. Without a customer the id is null, which matches no row.
  await db.run('UPDATE customers SET total_purchases_cents = MAX(0, total_purchases_cents + ?) WHERE id = ?', [
    totals.total_cents - (before?.total_cents ?? 0),
    before?.customer_id ?? null,
  ]);
  requestSync(db);
}

/**
 * Ids and quantities in the order of the lines. A changed price alone does not count as a
 * colleague's change.
 */
const quantitiesOf = (items: readonly BookingItem[]) => items.map(({ id, quantity }) => [id, quantity]);

/**
 * The order of steps matters: the outbox must be empty before the order is read afresh, the fresh
 * lines must match those the user saw, and the cloud must accept the change before anything is
 * written here.
 */
export async function saveRepBookingEdit(edit: {
  storeId: string;
  orderId: string;
  /** As they stood for whoever made the edit. All lines are replaced, so a colleague's change would be undone. */
  booked: readonly BookingItem[];
  items: { id: string; quantity: number; product_id?: string; selected_uom_id?: string }[];
  customerConfirmed: boolean;
}) {
  const { storeId, orderId, items } = edit;
  if (!(await isOnline())) throw new UserError('Connect to save the order changes.');
  // An unsent copy of the sale carries the old lines, and would put them back.
  if (await hasOpenOutbox(SALE_ENTITY_TYPES, saleMirrorEntityIds(orderId, storeId))) {
    // Sends the waiting sale off now, so that trying again in a moment can succeed.
    requestSync();
    throw new UserError(BOOKING_EDIT_SYNCING_MESSAGE);
  }
  const current = await loadRepBookingEditContext(storeId, orderId);
  // If the user began with 2 of a line and it now stands at 3, the save stops here, before
  // anything is sent.
  if (!isEqual(quantitiesOf(current.items), quantitiesOf(edit.booked))) throw new UserError(BOOKING_CHANGED_MESSAGE);
  const body = { store_id: storeId, items, customer_confirmed: edit.customerConfirmed };
  // A refusal throws here and leaves the local rows as they were.
  const saved = await checked(Saved, apiClient.patch(apiPath`/orders/${orderId}/booking`, body));
  // Totals, lines and the customer's purchases change together or not at all, so a failure halfway
  // leaves no order whose lines and total disagree.
  await withDbTransaction((db) => adopt(db, orderId, saved), {
    reason: 'booking-edit',
    label: `saveRepBookingEdit:${orderId}`,
  });
  return saved;
}
