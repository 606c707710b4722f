import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldAgentScoreboardReportRoute() {
  return <OutletWorkforceReportScreen reportId="agent_visits" />;
}
