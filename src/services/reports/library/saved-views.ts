// The one view of each report that a user has saved on this device.
import * as v from 'valibot';
import { wordsOf } from '#db/schema/index.ts';
import { attemptSync } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import { parseJson } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { orNull } from '#services/cloud/reply.ts';

/**
 * A field that does not fit its schema reads as absent instead of failing the object around it. An
 * unknown preset is lost, for example, while the dates and outlets beside it survive.
 */
const orAbsent = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined);
const text = orAbsent(v.string());
/**
 * Only a true is kept. A stored false reads as absent, which matches how reportQueryOf and
 * savedQueryOf leave out flags that are off.
 */
const yes = orAbsent(v.literal(true));

const SavedQuery = v.object({
  preset: orAbsent(v.picklist(['today', 'thisWeek', 'thisMonth', 'lastMonth'])),
  from: text,
  to: text,
  store_id: orNull(v.string()),
  store_ids: text,
  audience: orNull(v.picklist(['b2c', 'b2b'])),
  channel: orNull(v.picklist(wordsOf('sales', 'channel'))),
  compare: yes,
  row_dims: text,
  col_dims: text,
  measures: text,
  agent_id: text,
  fields_hidden: yes,
  collapsed_groups: text,
});
export type SavedQuery = v.InferOutput<typeof SavedQuery>;

/**
 * These three have no fallback: without a text report_id and updated_at and an object as query,
 * the whole view is refused and the parser returns null.
 */
const SavedView = v.object({ report_id: v.string(), updated_at: v.string(), query: SavedQuery });
export type SavedView = v.InferOutput<typeof SavedView>;

type Owner = Record<'merchantId' | 'userId' | 'reportId', string>;

export const MERCHANT_REPORT_SAVED_VIEW_PREFIX = 'merchant-report-saved-view-v1';

/**
 * The key has no part for a view's name, so saving again replaces the earlier view of that report.
 */
export const merchantReportSavedViewKey = ({ merchantId, userId, reportId }: Owner): string =>
  [MERCHANT_REPORT_SAVED_VIEW_PREFIX, merchantId, userId, reportId].join(':');

export function parseMerchantReportSavedView(stored: string | null | undefined): SavedView | null {
  const read = v.safeParse(SavedView, parseJson(stored));
  return read.success ? read.output : null;
}

export const readMerchantReportSavedView = (owner: Owner): SavedView | null =>
  parseMerchantReportSavedView(
    attemptSync('[saved-view] reading', () => keyValueStorage.getItem(merchantReportSavedViewKey(owner))),
  );

/**
 * Returns the very view that was handed to storage, so the caller has its updated_at without
 * reading it back.
 */
export function writeMerchantReportSavedView({ query, ...owner }: Owner & { query: SavedQuery }): SavedView {
  const view = { report_id: owner.reportId, updated_at: nowIso(), query };
  keyValueStorage.setJson(merchantReportSavedViewKey(owner), view);
  return view;
}
