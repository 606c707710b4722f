/*
 * Makes the list of reports that a person can pick from. Those of the catalog come first, then
 * those of `CC_ARTIFACT_META` that have a page of their own. Both become the same kind of entry,
 * and one that cannot be opened stays in the list with its reason.
 */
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
import { aboutReport, CC_ARTIFACT_META } from './library-reports.ts';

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

export function libraryEntries(catalog: MerchantReportCatalog, can: PermissionCheck): LibraryEntry[] {
  const oneOutlet = `Choose 1 of ${catalog.outlets.length} outlets`;
  const listed = aggregateCcReportArtifacts(catalog).map((report): LibraryEntry => {
    const { id, enabled, included_count, total_count } = report;
    // A title or domain from the catalog wins over what stands here. A report that neither side
    // gives a title goes by its id.
    const { title = id, description = '', icon = 'document-text-outline', ofOneOutlet } = aboutReport(id);
    // With 3 of 5 outlets included this reads "3 of 5 outlets", but "Choose 1 of 5 outlets" for a
    // report that runs on one at a time.
    const reach = ofOneOutlet ? oneOutlet : `${included_count} of ${total_count} outlets`;
    return {
      id,
      title: report.title || title,
      description,
      icon,
      domain: report.domain || 'other',
      href: { pathname: '/merchant/reports/[id]', params: { id } },
      availabilityText: enabled ? reach : ccAvailabilityLabel(report),
      unavailableReason: ccUnavailableReason(report),
    };
  });
  const withOwnPage = Object.entries(CC_ARTIFACT_META).flatMap(
    ([id, { title, description, icon, page }]): LibraryEntry | [] => {
      // The empty array is flattened away, so an entry without a page is not listed here.
      if (!page) return [];
      const { domain, href, right } = page;
      // These do not come from the catalog, so the right that the page names is checked here.
      const standing = can('reports', right)
        ? { availabilityText: oneOutlet, unavailableReason: null }
        : { availabilityText: 'Permission required', unavailableReason: REPORT_LOCKED_MESSAGE };
      return { id, title, description, icon, domain, href, ...standing };
    },
  );
  return [...listed, ...withOwnPage];
}
