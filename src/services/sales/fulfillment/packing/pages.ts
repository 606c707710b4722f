/*
 * Loads the orders that are open for packing, groups them by institution and customer, and works
 * out from the packer's ticks how far a page has come. Orders come in through loadPackingOrders
 * and become pages in buildPackingPages. Ticks are looked up under order ids, but progress is
 * counted under page ids, so a checklist has to pass through standingTicks before it is counted.
 * Apart from the loader, the functions compute from their arguments alone, and no state is kept
 * between calls.
 */
import type { LocalDb } from '#db/types.ts';
// What a packer works from: one page for each customer, with everything that the customer has ordered.
import { formatStoreDate } from '#lib/calendar/index.ts';
import { roundQuantity } from '#lib/quantity.ts';
import { unitsText } from '#lib/trade/goods/unit-counts.ts';
import { soldUnit } from '#lib/trade/goods/unit-name.ts';
import {
  isBetween,
  type ListedStage,
  listedAs,
  parseStage,
  stagesBefore,
} from '#lib/trade/orders/fulfillment-stage.ts';
import { suppliedLines } from '#lib/trade/orders/short-supply.ts';
import { isWalkInCustomerName, WALK_IN_CUSTOMER_NAME } from '#lib/trade/people/walk-in.ts';
import { firstText, sumBy } from '#lib/values.ts';
import { suppliedCents } from '../../records/linked-money.ts';
import { salesService } from '../../records/sales-service.ts';
import type { SalesDetail, SalesRecordQuery } from '../../records/types.ts';
import { fulfillmentStatusLabel, resolveFulfillmentVisualKey } from '../stages/status-words.ts';

export const PACKING_LIST_STATUS_KEYS = listedAs(stagesBefore('delivered'));

export type PackingStatusKey = ListedStage;
export type PackingOrder = SalesDetail;
export type PackingChecklist = Readonly<Record<string, boolean>>;
/** By the checklist's keys: how much there was to pack when it was ticked. */
export type TickedQuantities = Readonly<Record<string, number>>;

export interface PackingPage {
  id: string;
  institution: string;
  customer: string;
  customerPhone: string | null;
  orders: PackingOrder[];
  statuses: string[];
  deliveryDates: string[];
  totalValueCents: number;
  /**
   * Counted in the units sold, unlike the base quantities below: 2 crates and 5 bottles make 7.
   */
  totalQuantity: number;
  aggregatedItems: {
    key: string;
    productName: string;
    /** In base units, since one order may ask for crates and another for bottles. */
    quantity: number;
    /** As it was ordered: "2 crate · 5 btl" */
    packs: string;
    orderCount: number;
  }[];
}

/**
 * Reads the list first and then the details of only those orders whose status matches. An empty
 * `statuses` means the default list, not no orders. An order whose detail comes back null is
 * dropped.
 */
export async function loadPackingOrders(
  query: SalesRecordQuery,
  statuses: readonly PackingStatusKey[],
  db?: LocalDb,
): Promise<PackingOrder[]> {
  const keys: readonly string[] = statuses.length > 0 ? statuses : PACKING_LIST_STATUS_KEYS;
  const open = { ...query, fulfilmentQueueOnly: true, excludeCancelled: true, excludeSettledClean: true };
  const details = (await salesService.getSalesRecords(open, db))
    .filter((order) => keys.includes(resolveFulfillmentVisualKey(order.fulfillmentStatus)))
    .map(({ id }) => salesService.getSaleDetail(query.storeId, id, db));
  return (await Promise.all(details)).filter((order) => order !== null);
}

const institutionOf = (order: PackingOrder): string => firstText(order.institutionName) ?? 'Unassigned';
const customerOf = (order: PackingOrder): string => firstText(order.customerName) ?? WALK_IN_CUSTOMER_NAME;

/**
 * Walk-ins have no customer of their own to go by, so they share a page by name within an
 * institution. The pair is encoded as JSON so that no separator inside a name can make two
 * different pairs look alike.
 */
function pageKeyOf(order: PackingOrder): string {
  const isWalkIn = !order.customerId || isWalkInCustomerName(order.customerName);
  return JSON.stringify([institutionOf(order), isWalkIn ? customerOf(order) : order.customerId]);
}

function aggregateItems(items: PackingOrder['items']): PackingPage['aggregatedItems'] {
  // A line without a product id is grouped by its name, and one without either stands alone under
  // its own id.
  return [...Map.groupBy(items, (item) => item.productId ?? item.productName ?? item.id)]
    .map(([key, lines]) => ({
      key,
      productName: lines[0]?.productName ?? 'Item',
      quantity: roundQuantity(sumBy(lines, (line) => line.baseQuantity)),
      packs: unitsText(lines.map((line) => ({ quantity: line.selectedQuantity, unit: soldUnit(line) ?? '' }))),
      orderCount: new Set(lines.map((line) => line.transactionId)).size,
    }))
    .sort((a, b) => b.quantity - a.quantity);
}

export function buildPackingPages(all: readonly PackingOrder[], timeZone: string): PackingPage[] {
  // Grouped by institution first, so that the pages of one institution follow each other. Both
  // groupings keep the order of first appearance.
  const byInstitution = [...Map.groupBy(all, institutionOf).values()].flat();
  return [...Map.groupBy(byInstitution, pageKeyOf).values()].flatMap((orders) => {
    // The lowest order id names the page, so the order of the list does not affect it. It still
    // changes when a lower id joins or that order leaves.
    const [first] = orders.toSorted((a, b) => (a.id < b.id ? -1 : 1));
    if (!first) return [];
    const items = suppliedLines(orders.flatMap((order) => order.items));
    // Sorted before formatting, while the text still begins with the year. Days that look the same
    // afterwards collapse into one.
    const due = orders.map((order) => order.expectedDeliveryAt ?? 'N/A').sort();
    return {
      id: first.id,
      institution: institutionOf(first),
      customer: customerOf(first),
      customerPhone: firstText(...orders.map((order) => order.customerPhone)),
      orders,
      statuses: [...new Set(orders.map((order) => fulfillmentStatusLabel(order.fulfillmentStatus)))],
      deliveryDates: [...new Set(due.map((at) => formatStoreDate(at, timeZone)))],
      totalValueCents: sumBy(orders, suppliedCents),
      totalQuantity: roundQuantity(sumBy(items, (item) => item.selectedQuantity)),
      aggregatedItems: aggregateItems(items),
    };
  });
}

/**
 * Shows the first and last known dates only: three dates read as "first to third".
 */
export function formatPackingPageDates({ deliveryDates }: PackingPage): string {
  const [first = 'No delivery date', ...later] = deliveryDates.filter((date) => date !== 'N/A');
  return later.length > 0 ? `${first} to ${later.at(-1)}` : first;
}

/**
 * The fields are searched as one lowercase text, so a query may run across two neighbouring
 * fields. A blank query matches any order.
 */
export function matchesPackingQuery(order: PackingOrder, query: string): boolean {
  const { id, customerName, customerPhone, institutionName, cashierName, metadata } = order;
  const department = firstText(metadata?.departmentName, metadata?.department_name);
  const status = fulfillmentStatusLabel(order.fulfillmentStatus);
  return [id, customerName, customerPhone, institutionName, department, cashierName, status]
    .concat(order.items.map((item) => item.productName))
    .filter(Boolean)
    .join(' ')
    .toLowerCase()
    .includes(query.trim().toLowerCase());
}

export const getEligiblePackingOrders = (page: PackingPage): PackingOrder[] =>
  page.orders.filter((order) => isBetween(parseStage(order.fulfillmentStatus), 'packing', 'packed'));

/**
 * Zero supplied is a decision too; only null is open. The length check matters because `every` is
 * true for an empty list.
 */
export const orderHasFulfillmentDecision = ({ items }: PackingOrder): boolean =>
  items.length > 0 && items.every((item) => item.fulfilledSelectedQuantity !== null);

export const getPackingChecklistKey = (pageId: string, itemKey: string): string => `${pageId}:${itemKey}`;

/** Under the id of each order, as the page takes another one's when that order joins or leaves. */
export const tickKeysOf = (page: PackingPage, itemKey: string): string[] =>
  page.orders.map((order) => getPackingChecklistKey(order.id, itemKey));

/** The ticks that still hold. One goes when there is more to pack than was ticked. */
export function standingTicks(
  pages: readonly PackingPage[],
  checklist: PackingChecklist,
  quantities: TickedQuantities,
): PackingChecklist {
  // A tick under any one of the page's orders is enough. Ticked at 10, an item still holds at 8
  // but falls at 12; a tick with no recorded quantity counts as 0. The result is keyed by page id.
  const standing = pages.flatMap((page) =>
    page.aggregatedItems
      .filter(({ key, quantity }) =>
        tickKeysOf(page, key).some((tick) => checklist[tick] && (quantities[tick] ?? 0) >= quantity),
      )
      .map(({ key }) => [getPackingChecklistKey(page.id, key), true]),
  );
  return Object.fromEntries(standing);
}

/**
 * Looks under the page's id only, so it expects what standingTicks returns.
 */
export const getPackedItemCount = (page: PackingPage, checklist: PackingChecklist): number =>
  page.aggregatedItems.filter(({ key }) => checklist[getPackingChecklistKey(page.id, key)]).length;

export function getPackingPageProgress(page: PackingPage, checklist: PackingChecklist) {
  const eligible = getEligiblePackingOrders(page);
  const [packed, total] = [getPackedItemCount(page, checklist), page.aggregatedItems.length];
  const isOpen = eligible.length > 0;
  // Ready once the eligible orders are all decided, even with nothing ticked, or once all items
  // are ticked. Without `total > 0`, a page with no items would pass as 0 of 0. With no eligible
  // order, all three flags are false.
  const ready = isOpen && (eligible.every(orderHasFulfillmentDecision) || (total > 0 && packed === total));
  return { packed, total, ready, queued: isOpen && !ready && packed === 0, inProgress: isOpen && !ready && packed > 0 };
}

export function findNextIncompletePageId(pages: readonly PackingPage[], currentId: string): string | null {
  const at = pages.findIndex(({ id }) => id === currentId);
  // Goes round from the current page: from the third of four it tries the fourth, first, then
  // second. For an unknown id `at` is -1, so the first slice holds all pages and the clamp keeps
  // the second empty instead of repeating them.
  const others = [...pages.slice(at + 1), ...pages.slice(0, Math.max(0, at))];
  return others.find((page) => getEligiblePackingOrders(page).length > 0)?.id ?? null;
}
