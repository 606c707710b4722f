import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldTargetReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_target_attainment" />;
}
