import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldAgentRunReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_agent_run" />;
}
