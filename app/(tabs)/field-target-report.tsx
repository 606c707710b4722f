/*
 * Opens the shared workforce report as `field_target_attainment`, not the address's wording.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldTargetReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_target_attainment" />;
}
