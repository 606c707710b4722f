/*
 * Turns the orders stored on the device into packing pages and offers the actions a packer takes
 * on them. Orders are loaded for the dates and statuses in the packing store, grouped into pages,
 * set against the stored ticks, and then narrowed by progress and search. Short-picking settles a
 * single order, while completing a page packs its eligible orders, clears its ticks and names the
 * next page. Failures of these actions reach the packer as toasts.
 */
import { useMemo, useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { createStoreDatePresetRange, toStoreFilterInstants } from '#lib/calendar/index.ts';
import { errorMessage } from '#lib/values.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { isSalesRepJob } from '#services/auth/permissions/jobs.ts';
import { OfflineReadOnlyError } from '#services/auth/session/offline-read-only.ts';
import { buildPackingSheet } from '#services/reports/packing-sheet.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import {
  closeFinishedBatches,
  PackingRefusal,
  packOrders,
  shortPickOrder,
} from '#services/sales/fulfillment/packing/pack-orders.ts';
import {
  buildPackingPages,
  findNextIncompletePageId,
  getEligiblePackingOrders,
  getPackingPageProgress,
  loadPackingOrders,
  matchesPackingQuery,
  type PackingOrder,
  type PackingPage,
  standingTicks,
} from '#services/sales/fulfillment/packing/pages.ts';
import type { ShortPickLine } from '#services/sales/fulfillment/stock/short-pick.ts';
import { useAction } from '#ui/index.ts';
import { deliveryTimeOn } from '../delivery-day.ts';
import { tellShortRefunds } from '../short-refunds.ts';
import { useSupplyDrafts } from '../supply-line.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';
import { setTicks, usePackingStore } from './packing-store.ts';

export function usePackingQueue() {
  const viewer = useOrderViewer();
  const { storeId, canFulfil } = viewer;
  const packer = { storeId, canFulfil, actorId: viewer.userId, online: useNetworkStatus().isOnline };
  const place = { currency: useTillCurrency(), timeZone: useStoreTimezone(storeId) };
  const { timeZone } = place;
  const { statuses, preset, progress, search, checklist: ticks, tickedQuantities } = usePackingStore();
  const drafts = useSupplyDrafts();
  const [shortPickingOrderId, setShortPickingOrderId] = useState<string | null>(null);

  // A packer packs whatever has been picked, whoever sold it.
  const scope = canFulfil && !isSalesRepJob(viewer.role) ? {} : viewer.scope;
  // Search and progress are left out of the query and applied to the pages in memory, so typing
  // does not load the orders again. The scope is compared as text, because it can be a new object
  // at each render and would otherwise count as changed each time.
  const orders = useLocalQuery(
    (db) => {
      const { startDate, endDate } = createStoreDatePresetRange(preset, timeZone);
      return loadPackingOrders(
        { storeId, ...scope, ...toStoreFilterInstants(startDate, endDate, timeZone) },
        statuses,
        db,
      );
    },
    [storeId, JSON.stringify(scope), preset, statuses, timeZone],
  );
  // Kept between renders so that the ticks below are worked out again only when the orders, the
  // time zone or the ticks change.
  const allPages = useMemo(() => buildPackingPages(orders.data ?? [], timeZone), [orders.data, timeZone]);
  const checklist = useMemo(
    () => standingTicks(allPages, ticks, tickedQuantities),
    [allPages, ticks, tickedQuantities],
  );
  // One matching order is enough to keep a page, and the page then stays whole, with its other
  // orders too. Progress is judged on the standing ticks, not on the raw stored ones.
  const pages = allPages.filter((page) => {
    const { ready, inProgress } = getPackingPageProgress(page, checklist);
    const isWanted = { all: true, in_progress: inProgress, ready }[progress];
    return isWanted && page.orders.some((order) => matchesPackingQuery(order, search));
  });

  const shortPick = useAction(async (order: PackingOrder, lines: readonly ShortPickLine[]) => {
    // Tells the cards which order's button is loading. The finally below clears it on every way
    // out, the early return included.
    setShortPickingOrderId(order.id);
    try {
      const quote = await shortPickOrder(order, lines, packer);
      // Without a quote the action ends here, before any refund is told or batch closed.
      if (!quote) return showWarningToast('This order was already dealt with.');
      showSuccessToast(quote.anythingShips ? 'Short-pick saved' : 'Order cancelled: no items available');
      await tellShortRefunds(quote.refund ? [quote.refund] : [], place.currency);
      // Only an order with nothing left to ship is finished at this point. One that still ships
      // has its packing ahead, and completePage sees to its batch. The call is not awaited, so the
      // button does not wait for it.
      if (!quote.anythingShips) void closeFinishedBatches(storeId, [order]);
    } catch (error) {
      showWarningToast(errorMessage(error, 'Could not record fulfilled quantities.'));
    } finally {
      setShortPickingOrderId(null);
    }
  });

  /** Null when it failed, and the packer has been told why. */
  async function completePage(page: PackingPage, day: string, linesByOrderId?: Record<string, ShortPickLine[]>) {
    // Only these orders are packed, though the ticks cleared further down are those of the whole
    // page.
    const eligible = getEligiblePackingOrders(page);
    try {
      const expectedDeliveryAt = deliveryTimeOn(day, timeZone);
      const request = { ...packer, pageId: page.id, orders: eligible, expectedDeliveryAt, linesByOrderId };
      const { packed, cancelled, refunds } = await packOrders(request);
      void closeFinishedBatches(storeId, eligible);
      // Comes after packOrders has succeeded, so a failed attempt leaves the ticks as they were
      // for another try.
      setTicks(page, page.aggregatedItems, false);
      // Cancelled orders are mentioned only when nothing was packed: 2 packed and 1 cancelled
      // reads as 2 packed, while 0 packed and 3 cancelled reads as 3 cancelled.
      showSuccessToast(
        packed > 0
          ? `Packed ${packed} order(s) with a proposed delivery date — lock on Delivery Schedule`
          : `${cancelled} order(s) cancelled: no items available`,
      );
      await tellShortRefunds(refunds, place.currency);
      // Looks through the filtered pages of the render this call came from, so the packer is led
      // on within the chosen filters. The list may still hold the page just packed.
      return { nextPageId: findNextIncompletePageId(pages, page.id) };
    } catch (error) {
      // A refusal carries a message that can be shown to the packer as it is. Anything else is
      // logged and gets a general wording instead.
      const isRefusal = error instanceof PackingRefusal || error instanceof OfflineReadOnlyError;
      if (!isRefusal) console.error('[usePackingQueue] Failed to complete packing page', error);
      showWarningToast(isRefusal ? error.message : 'Failed to complete packing list. Please try again.');
      return null;
    }
  }

  return {
    ...place,
    orders,
    pages,
    checklist,
    drafts,
    canFulfil,
    shortPickingOrderId,
    /** By any of its orders, as the one that it is named after changes when another joins. */
    getPageById: (id: string | null) => allPages.find((page) => page.orders.some((order) => order.id === id)),
    getEligibleOrders: getEligiblePackingOrders,
    handleShortPickOrder: shortPick.run,
    completePage,
    // The sheet shows the standing ticks. The catch turns a failed export into a toast, so callers
    // need not handle a rejection.
    printPackingSheet: (page: PackingPage) =>
      reportExportService
        .exportPdf('packing_sheet', buildPackingSheet(page, checklist, place))
        .catch((error) => showWarningToast(errorMessage(error, 'Could not print the packing sheet.'))),
  };
}

/**
 * Taken from the hook itself, so whatever it returns is at once part of what cards and the detail
 * body receive.
 */
export type PackingQueue = ReturnType<typeof usePackingQueue>;
