/*
 * Chooses the screen for a report id. The merchant route sends the dashboard to its own screen and
 * passes other ids to MerchantReportArtifactScreen, which the till's route also uses once its gate
 * allows it. A report with a special screen needs a branch there; other ids land on the general
 * library screen.
 */
import { FieldAgentRunScreen } from '#features/field/reports/field-agent-run-screen.tsx';
import { VisitCollectionsArtifactScreen } from '#features/field/reports/visit-collections-screen.tsx';
import { FiscalInboxScreen } from '#features/sales/fiscal/fiscal-inbox-screen.tsx';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { Page, Placeholder } from '#ui/index.ts';
import { PivotBuilderScreen } from '../pivot/pivot-builder-screen.tsx';
import { REPORTS_HUB, useTillReportDenial, useTillReportGate } from '../use-till-report-gate.ts';
import { MerchantCommandScreen } from './command-screen.tsx';
import { type LibraryReportProps, P1ArtifactScreen } from './library-report-screen.tsx';

export function MerchantReportArtifactScreen({ reportId, onBack }: LibraryReportProps) {
  if (reportId === 'pivot_builder') return <PivotBuilderScreen />;
  if (reportId === 'fiscal_inbox') return <FiscalInboxScreen onBack={onBack} />;
  if (reportId === 'field_agent_run') return <FieldAgentRunScreen onBack={onBack} />;
  if (reportId === 'field_visit_collections') return <VisitCollectionsArtifactScreen onBack={onBack} />;
  // The key makes React mount a new screen when the id changes, so local state of one report does
  // not carry over to the next.
  return <P1ArtifactScreen key={reportId} reportId={reportId} onBack={onBack} />;
}

export function MerchantReportRoute() {
  const { id } = useRouteParams();
  const onBack = useSafeBackHandler('/merchant/reports');
  // A route without an id opens the dashboard as well.
  if (!id || id === 'command_dashboard') return <MerchantCommandScreen />;
  return <MerchantReportArtifactScreen reportId={id} onBack={onBack} />;
}

/** A report on the open outlet's people, reached from the till. */
export function OutletWorkforceReportScreen({ reportId }: { reportId: string }) {
  const gate = useTillReportGate('reports:view_staff');
  const onBack = useSafeBackHandler(REPORTS_HUB);
  useTillReportDenial(gate);

  // While the gate loads, a placeholder stands in. Once it has settled without the right, the
  // expression below is false and draws nothing.
  if (gate.canView) return <MerchantReportArtifactScreen reportId={reportId} onBack={onBack} />;
  return (
    gate.loading && (
      <Page onBack={onBack}>
        <Placeholder of="figures chart table" />
      </Page>
    )
  );
}
