import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldAgentNoSaleReportRoute() {
  return <OutletWorkforceReportScreen reportId="agent_no_sale_reasons" />;
}
