/*
 * Opens the shared workforce report as `agent_visits`, an id unlike the address.
 */
import { OutletWorkforceReportScreen } from '#features/reports/library/report-routes.tsx';

export default function FieldAgentScoreboardReportRoute() {
  return <OutletWorkforceReportScreen reportId="agent_visits" />;
}
