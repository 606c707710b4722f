/*
 * Finds the shelf photos for a viewer, whose scope decides where they come from. A viewer of the
 * whole store is answered by the cloud's report, or by the device when no report comes back. With
 * scope 'own' the device gives the agent's own photos, and scope 'none' gives an empty list. Both
 * exported loaders share the same local query.
 */
import type { LocalDb } from '#db/types.ts';
// The shelf photos that somebody may see, newest first.
import { attempt } from '#lib/attempt.ts';
import { isoDateOf, shiftIsoDate } from '#lib/trade/field/calendar.ts';
import { fetchMerchantReportData } from '#services/reports/library/api.ts';
import type { storeFieldReportScope } from './access.ts';
import { loadOwnMerchandisingPhotos, loadStoreMerchandisingPhotos } from './activity-loaders.ts';
import { filterMerchandisingPhotos, galleryTilesFromApiRows, type ShelfPhotoTile } from './activity-rows.ts';
import type { ReportRange } from './range.ts';

const SHELF_PHOTOS_REPORT_ID = 'field_merchandising_gallery';

interface PhotoQuestion extends ReportRange {
  viewer: ReturnType<typeof storeFieldReportScope>;
  customerId?: string | null;
}

async function loadLocalPhotos(
  { viewer, customerId, ...range }: PhotoQuestion,
  db?: LocalDb,
): Promise<ShelfPhotoTile[]> {
  if (viewer.scope === 'none' || !range.storeId) return [];
  return viewer.scope === 'own'
    ? loadOwnMerchandisingPhotos({ ...range, customerId, userId: viewer.agentUserId }, db)
    : loadStoreMerchandisingPhotos({ ...range, filters: { customerId } }, db);
}

/** From the device, of the last so many days. */
export const loadRecentShelfPhotos = (
  question: Omit<PhotoQuestion, 'fromDate' | 'toDate'>,
  days: number,
  db?: LocalDb,
) => loadLocalPhotos({ ...question, fromDate: shiftIsoDate(isoDateOf(), -days), toDate: isoDateOf() }, db);

/** A manager gets the cloud's; the device's, when the cloud does not answer. */
export async function loadShelfPhotos(
  question: PhotoQuestion,
  merchantId: string | null,
  db?: LocalDb,
): Promise<ShelfPhotoTile[]> {
  const { viewer, storeId, customerId, fromDate: from, toDate: to } = question;
  // The cloud is asked just for a whole store and needs both ids; without one of them the device
  // answers.
  if (viewer.scope === 'store' && merchantId && storeId) {
    const report = await attempt('[ShelfPhotos] No report from the cloud; showing the photos on the device', () =>
      fetchMerchantReportData(merchantId, SHELF_PHOTOS_REPORT_ID, {
        from,
        to,
        store_id: storeId,
        customer_id: customerId,
      }),
    );
    // A report without rows is still an answer and gives an empty list, while a failed request
    // falls through to the device. The customer filter is applied here as well, so the result does
    // not hang on the cloud's own.
    if (report) return filterMerchandisingPhotos(galleryTilesFromApiRows(report.rows), { customerId });
  }
  return loadLocalPhotos(question, db);
}
