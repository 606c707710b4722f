import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldMerchandisingReportRoute() {
  return <OutletWorkforceReportScreen reportId="field_merchandising" />;
}
