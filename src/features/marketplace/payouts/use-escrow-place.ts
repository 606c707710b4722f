/*
 * Takes the outlet and its currency from the report gate, looks up the timezone by outlet, and
 * binds both into formatters that screens can call without passing them. The result keeps its
 * identity until one of those values changes.
 */
import { useMemo } from 'react';
import { useTillReportGate } from '#features/reports/use-till-report-gate.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { ESCROW_SECTION_PERMISSION } from './escrow-view-gate.tsx';

/** The outlet of an escrow report, and how it writes times and money. For screens inside the gate. */
export function useEscrowPlace() {
  const { storeId, storeName, currency, canExport } = useTillReportGate(ESCROW_SECTION_PERMISSION);
  const timezone = useStoreTimezone(storeId);
  return useMemo(() => {
    const when = (iso: string | null) => formatStoreDateTime(iso, timezone);
    // Falls back with || so that an empty code, like null or undefined, means the outlet's
    // currency.
    const money = (cents: number, code?: string | null) => formatCurrency(cents, code || currency);
    return {
      storeId: storeId ?? '',
      storeName,
      currency,
      canExport,
      timezone,
      when,
      money,
      // A function, so that the time is read when the label is written and not when the memo was
      // made.
      generatedLabel: () => when(nowIso()),
    };
  }, [storeId, storeName, currency, canExport, timezone]);
}

export type EscrowPlace = ReturnType<typeof useEscrowPlace>;
