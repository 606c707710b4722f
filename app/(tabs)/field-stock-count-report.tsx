import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldStockCountReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_stock_count" />;
}
