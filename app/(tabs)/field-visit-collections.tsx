/*
 * Binds this tab to the shared workforce report under `field_visit_collections`.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldVisitCollectionsRoute() {
  return <OutletWorkforceReportScreen reportId="field_visit_collections" />;
}
