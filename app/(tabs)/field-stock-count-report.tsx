/*
 * Binds this tab to the shared workforce report under `field_stock_count`.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldStockCountReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_stock_count" />;
}
