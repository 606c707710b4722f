/*
 * Binds this tab to the shared workforce report under `field_merchandising`.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldMerchandisingReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_merchandising" />;
}
