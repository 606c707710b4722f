import { useCallback, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useToday } from '#features/shared/use-today.ts';
import { type Path, router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { type TillBusinessRange, tillBusinessRange } from '#lib/calendar/index.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { showPermissionDenied } from '#services/auth/permissions/permission-notice.ts';
import type { PermissionCheck, PermissionKey } from '#services/auth/permissions/role-table.ts';
import { holdsPermission, REPORT_LOCKED_MESSAGE } from '#services/reports/report-rights.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnShownAgain } from '#ui/index.ts';

export type TillReportGate = ReturnType<typeof useTillReportGate>;

/** Whether the user may see and export a report of the open outlet. */
export function useTillReportGate(permission: PermissionKey, alsoAllowedBy: readonly PermissionKey[] = []) {
  const store = useAuthStore((state) => state.selectedStore);
  const user = useAuthStore((state) => state.user);
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated);
  const { can, loading } = usePermission(store?.id ?? null);
  const currency = knownCurrency(store?.currency_code);
  const canView = [permission, ...alsoAllowedBy].some((key) => holdsPermission(can, key));
  return {
    storeId: store?.id ?? null,
    storeName: store?.name || 'Outlet',
    userId: user?.id ?? null,
    generatedBy: user?.username || user?.first_name || 'cashier',
    isAuthenticated,
    loading,
    can,
    canView,
    canExport: canView && can('reports', 'export'),
    currency,
    money: useCallback((cents: number) => formatCurrency(cents, currency), [currency]),
    // Neither names its right: what the notice would print of that, "reports:view_sales", says nothing to a cashier.
    denyView: () => showPermissionDenied({ message: REPORT_LOCKED_MESSAGE }),
    denyExport: () => showPermissionDenied({ message: 'Export needs a manager report-export permission.' }),
  };
}

export const shouldFireTillReportDenial = (gate: Pick<TillReportGate, 'isAuthenticated' | 'loading' | 'canView'>) =>
  gate.isAuthenticated && !gate.loading && !gate.canView;

export const REPORTS_HUB = '/(tabs)/reports';

/** Where somebody goes who was refused a report. The hub would refuse a cashier once more. */
export const besidesReports = (can: PermissionCheck): Path =>
  mayOpen(REPORTS_HUB, can) ? REPORTS_HUB : '/(tabs)/home';

/** Tells whoever may not see a report so, once, and takes them to a page that they may open. */
export function useTillReportDenial(
  gate: TillReportGate,
  { quietly = false, to = besidesReports(gate.can) }: { quietly?: boolean; to?: Path } = {},
): boolean {
  const isDenied = shouldFireTillReportDenial(gate);
  const leave = useEffectEvent(() => {
    if (!quietly) gate.denyView();
    router.replace(to);
  });
  useEffect(() => {
    if (isDenied) leave();
  }, [isDenied]);
  return isDenied;
}

/**
 * Moves on to the new day at midnight, unless `choice` counts how often the user has chosen a period: that one then stands
 * while it is looked at. A tab stays mounted, so coming back to it asks the calendar again.
 */
export function useTillDatePreset(timezone: string, preset: string, choice?: number): TillBusinessRange {
  const today = useToday(timezone);
  const [visit, setVisit] = useState(0);
  useOnShownAgain(() => setVisit((count) => count + 1));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit may be on another day
  return useMemo(() => tillBusinessRange(preset, timezone), [timezone, preset, visit, choice ?? today]);
}
