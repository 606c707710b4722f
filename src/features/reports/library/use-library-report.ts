/*
 * Gathers all that a report screen needs: the chosen view, the rows, the filters on offer and the
 * exports. The view starts from storage and the link, is narrowed to what the catalog and the open
 * outlet permit, and becomes the query. The table read and the CSV use that same query, so they
 * cover the same filters. Setters go through change, which leads to a new query on the next
 * render.
 */
import { useMemo, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useActiveMerchantId, useIsInControlCentre } from '#features/merchant/use-active-merchant.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage, firstText, type JsonRecord } from '#lib/values.ts';
import { fetchMerchantReportCsv } from '#services/reports/library/api.ts';
import { aggregateCcReportArtifacts, ccAvailabilityLabel } from '#services/reports/library/merchant-catalog.ts';
import { merchantReportCatalogQuery, merchantReportQuery } from '#services/reports/library/queries.ts';
import {
  freshReportView,
  type ReportView,
  reportQueryOf,
  restoreReportView,
  savedQueryOf,
} from '#services/reports/library/report-view.ts';
import { readMerchantReportSavedView, writeMerchantReportSavedView } from '#services/reports/library/saved-views.ts';
import { reportExportService } from '#services/reports/report-export.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { showSuccessToast, showWarningToast, useAction } from '#ui/index.ts';
import { useLinkedPeriod } from '../frame/linked-period.ts';
import type { OutletScope } from '../frame/outlet-scope.ts';
import type { Rep } from './library-filters.tsx';
import { isFieldReport } from './library-reports.ts';

export type LibraryReportState = ReturnType<typeof useMerchantCcReport>;

/** Starts from the saved view and the period of the link that led here, and anew when the business, the user or the report changes. */
function useReportView(merchantId: string | null, reportId: string) {
  const userId = useAuthStore((state) => state.user?.id);
  const owner = useMemo(
    () => (merchantId && userId ? { merchantId, userId, reportId } : null),
    [merchantId, userId, reportId],
  );
  const linked = useLinkedPeriod();
  // The link's period is spread last, so it wins over the one in the saved view.
  const restored = useMemo(
    () => ({ ...restoreReportView(reportId, owner && readMerchantReportSavedView(owner)), ...linked }),
    [owner, reportId, linked],
  );
  const [edited, setEdited] = useState({ restored, view: restored });
  // Edits belong to the starting view they were made on. When that is rebuilt, the identity
  // differs and the new start applies in the same render, with no effect to reset it.
  const viewOf = (state: typeof edited) => (state.restored === restored ? state.view : restored);
  // Any edit unmarks the view as saved. The patch comes last, so saveCurrentView can still set its
  // own savedViewAt.
  const change = (patch: Partial<ReportView>) =>
    setEdited((state) => ({ restored, view: { ...viewOf(state), savedViewAt: null, ...patch } }));
  return { view: viewOf(edited), change, owner };
}

/**
 * Reps repeat over the days, so the Map keeps one for each id, with the name of the last row. Rows
 * without an id or a name are dropped.
 */
const repsIn = (rows: readonly JsonRecord[]): Rep[] =>
  [...new Map(rows.map((row) => [firstText(row.agent_id), firstText(row.agent_name)]))]
    .flatMap(([id, label]) => (id && label ? { id, label } : []))
    .sort((a, b) => a.label.localeCompare(b.label));

/** One report of the business: its view, its figures and its exports. Outside the workspace it is the open outlet's. */
export function useMerchantCcReport(reportId: string) {
  const store = useAuthStore((state) => state.selectedStore);
  const boundTo = useIsInControlCentre() ? null : store;
  const merchant = useActiveMerchantId();
  const { merchantId } = merchant;
  const { can } = usePermission();
  const { view: chosen, change, owner } = useReportView(merchantId, reportId);

  const listed = useCloudQuery(merchantReportCatalogQuery, merchantId ? { merchantId } : null);
  const catalog = listed.data;
  const entry = useMemo(
    () => aggregateCcReportArtifacts(catalog).find(({ id }) => id === reportId),
    [catalog, reportId],
  );
  const outlets = boundTo
    ? [{ id: boundTo.id, name: boundTo.name }]
    : (entry?.outlet_statuses ?? []).flatMap(({ enabled, store_id, store_name }) =>
        enabled ? { id: store_id, name: store_name } : [],
      );

  // A saved view may name an outlet that the user has left since, which the cloud would refuse.
  const stillOffered = chosen.outletIds?.filter((id) => !entry || entry.included_store_ids.includes(id));
  const channel = isFieldReport(reportId) ? null : chosen.channel;
  // The open outlet overrides any choice. Otherwise, a saved choice of A and B with B gone becomes
  // A; if B was the sole one, the empty list becomes null, which is all outlets.
  const view = { ...chosen, channel, outletIds: boundTo ? [boundTo.id] : stillOffered?.length ? stillOffered : null };
  // For a report that runs at some outlets, the request names those when none are chosen, while
  // the view still says all.
  const runsAt = entry?.availability === 'available_some' ? entry.included_store_ids : null;
  const query = reportQueryOf(reportId, { ...view, outletIds: view.outletIds ?? runsAt });
  const read = useCloudQuery(merchantReportQuery, owner && { merchantId: owner.merchantId, reportId, query });
  // Of one rep the answer names no others, so those to choose from are in that of all, which has mostly been read before.
  const ofAll = useCloudQuery(
    merchantReportQuery,
    owner && view.agentId ? { merchantId: owner.merchantId, reportId, query: { ...query, agent_id: undefined } } : null,
  );
  // Once a rep is chosen, the list comes from the read without that rep's filter, so that the
  // others stay on offer.
  const reps = isFieldReport(reportId) ? repsIn((view.agentId ? ofAll : read).data?.rows ?? []) : [];
  // A missing business counts as a failure only after the merchant has finished loading; before
  // that it would show an error too early.
  const failure = read.error ?? (merchantId || merchant.loading ? null : new UserError('Choose a business first.'));

  // Both exports run through this one action, so exporting covers either. Failures end here in a
  // warning and do not reach the button.
  const save = useAction(async (write: () => Promise<void>) => {
    try {
      await write();
    } catch (cause) {
      console.warn('[report-library] export failed', cause);
      showWarningToast(errorMessage(cause, 'Could not export this report.'));
    }
  });

  async function downloadCsv() {
    const { filename, content } = await fetchMerchantReportCsv(merchantId ?? '', reportId, query);
    await reportExportService.exportCsv(filename, content);
    showSuccessToast('CSV downloaded');
  }

  const setOutletIds = (outletIds: string[] | null) => change({ outletIds });
  // One outlet leaves nothing to choose, but a report that runs at some outlets still gets a
  // scope, to say where it runs. A screen tied to the open outlet gets none.
  const outletScope: OutletScope | undefined =
    outlets.length > 1 || (entry?.availability === 'available_some' && !boundTo)
      ? {
          outlets,
          selectedIds: view.outletIds,
          onChange: setOutletIds,
          detail: entry?.availability === 'available_some' ? `Runs at ${ccAvailabilityLabel(entry)}` : undefined,
        }
      : undefined;
  const currency = useBusinessCurrency();
  const fresh = freshReportView(reportId);

  return {
    ...view,
    reportId,
    merchantId,
    title: entry?.title ?? 'Report',
    currency,
    money: (cents: number) => formatCurrency(cents, currency),
    data: read.data,
    loading: read.loading && !failure,
    error: failure?.message ?? null,
    /** For `LoadState`. */
    read: { ...read, error: failure },
    outlets,
    reps,
    outletScope,
    audiences: boundTo ? [] : [...new Set(catalog?.outlets.flatMap(({ audiences }) => audiences))],
    change,
    // Clears the dates of a custom range, which would otherwise stay in the view beside the
    // preset.
    setPreset: (preset: ReportView['preset']) => change({ preset, from: null, to: null }),
    setCustomRange: (from: string, to: string) => change({ from, to }),
    setOutletIds,
    setAudience: (audience: ReportView['audience']) => change({ audience }),
    setChannel: (channel: ReportView['channel']) => change({ channel }),
    setCompare: (compare: boolean) => change({ compare }),
    setAgentId: (agentId: string | null) => change({ agentId }),
    defaultPreset: fresh.from ? 'custom' : fresh.preset,
    extraFilterCount: [!boundTo && view.outletIds, view.audience, view.channel, view.compare, view.agentId].filter(
      Boolean,
    ).length,
    clearFilters: () =>
      change({
        preset: fresh.preset,
        from: fresh.from,
        to: fresh.to,
        outletIds: null,
        audience: null,
        channel: null,
        compare: false,
        agentId: null,
      }),
    saveCurrentView() {
      // Saves the view as chosen, not as narrowed for the request, so limits that come from the
      // open outlet are not written into it.
      if (owner)
        change({
          savedViewAt: writeMerchantReportSavedView({ ...owner, query: savedQueryOf(reportId, chosen) }).updated_at,
        });
    },
    // Without an open outlet there are no rights to ask here, and the cloud decides.
    canExport: !store || can('reports', 'export'),
    exporting: save.busy,
    exportCsv: () => save.run(downloadCsv),
    exportPdf: (page: string) => save.run(() => reportExportService.exportPdf(reportId, page)),
    catalogIsStale: catalog?.source === 'cache',
    catalogCachedAt: catalog?.cached_at ?? null,
  };
}
