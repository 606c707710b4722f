/*
 * Lets its children show only once a store is known and the user may view payment history, and
 * wraps two redirects in the same check. A change of store or user gives a new key, so React drops
 * the old subtree with its state.
 */
import { Activity, type ReactNode } from 'react';
import { useTillReportDenial, useTillReportGate } from '#features/reports/use-till-report-gate.ts';
import { Redirect, useRouteParams } from '#features/shell/navigation.tsx';

export const ESCROW_SECTION_PERMISSION = 'payments:view_history';

export function EscrowViewGate({ children }: { children: ReactNode }) {
  const gate = useTillReportGate(ESCROW_SECTION_PERMISSION);
  const isDenied = useTillReportDenial(gate, { to: '/(tabs)/home' });
  if (isDenied || !gate.storeId) return null;
  // Hidden while the rights are checked again, so that the ticks survive. No tick survives a change of outlet or user.
  return (
    <Activity key={`${gate.storeId}:${gate.userId}`} mode={gate.canView ? 'visible' : 'hidden'}>
      {children}
    </Activity>
  );
}

export const EscrowAttentionRedirect = () => (
  <EscrowViewGate>
    <Redirect href={{ pathname: '/escrow-payout-report', params: { view: 'review' } }} />
  </EscrowViewGate>
);

/**
 * Only 'failed' is carried over; any other status opens the activity report with no parameters.
 */
export function EscrowHistoryRedirect() {
  const { status } = useRouteParams();
  return (
    <EscrowViewGate>
      <Redirect href={{ pathname: '/escrow-activity-report', params: status === 'failed' ? { status } : {} }} />
    </EscrowViewGate>
  );
}
