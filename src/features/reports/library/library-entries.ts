import type { Href } from '#platform/navigation.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import {
  aggregateCcReportArtifacts,
  ccAvailabilityLabel,
  ccUnavailableReason,
  type MerchantReportCatalog,
} from '#services/reports/library/merchant-catalog.ts';
import { REPORT_LOCKED_MESSAGE } from '#services/reports/report-rights.ts';
import type { IconName } from '#ui/index.ts';
import { CC_ARTIFACT_META } from './library-reports.ts';

export interface LibraryEntry {
  id: string;
  title: string;
  description: string;
  icon: IconName;
  domain: string;
  href: Href;
  /** At how many outlets it runs, or why at none. */
  availabilityText: string;
  /** Null for one that opens. */
  unavailableReason: string | null;
}

const OUTLET_OPERATIONS = [
  { id: 'agreed_prices', domain: 'finance', right: 'view_financial', href: '/merchant/reports/agreed-prices' },
  { id: 'sold_outside_listing', domain: 'sales', right: 'view_staff', href: '/merchant/reports/sold-outside-listing' },
] as const;

const metaOf = (id: string) =>
  CC_ARTIFACT_META[id] ?? { title: id, description: '', icon: 'document-text-outline' as const };

export function libraryEntries(catalog: MerchantReportCatalog, can: PermissionCheck): LibraryEntry[] {
  const oneOutlet = `Choose 1 of ${catalog.outlets.length} outlets`;
  const listed = aggregateCcReportArtifacts(catalog).map((report): LibraryEntry => {
    const { id, enabled, included_count, total_count } = report;
    const reach = id === 'fiscal_inbox' ? oneOutlet : `${included_count} of ${total_count} outlets`;
    return {
      ...metaOf(id),
      id,
      title: report.title || metaOf(id).title,
      domain: report.domain || 'other',
      href: { pathname: '/merchant/reports/[id]', params: { id } },
      availabilityText: enabled ? reach : ccAvailabilityLabel(report),
      unavailableReason: ccUnavailableReason(report),
    };
  });
  const ofOneOutlet = OUTLET_OPERATIONS.map(({ right, ...report }) => ({
    ...metaOf(report.id),
    ...report,
    availabilityText: can('reports', right) ? oneOutlet : 'Permission required',
    unavailableReason: can('reports', right) ? null : REPORT_LOCKED_MESSAGE,
  }));
  return [...listed, ...ofOneOutlet];
}
