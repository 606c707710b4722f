/*
 * Binds this tab to the shared workforce report under `agent_no_sale_reasons`.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldAgentNoSaleReportRoute() {
  return <OutletWorkforceReportScreen reportId="agent_no_sale_reasons" />;
}
