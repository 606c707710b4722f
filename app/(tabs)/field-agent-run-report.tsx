/*
 * Binds this tab to the shared workforce report under `field_agent_run`.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldAgentRunReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_agent_run" />;
}
