import { OutletWorkforceReportScreen } from '#features/reports/library/artifact-screen.tsx';

export default function FieldVisitCollectionsRoute() {
  return <OutletWorkforceReportScreen reportId="field_visit_collections" />;
}
