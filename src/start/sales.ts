import { engineHooks } from '#services/sync/engine/hooks.ts';

/** What sync does for sales. Tests of a selling device wire this. */
export function wireSales(): void {
  engineHooks.hang({
    restoreNulledCashierIds: async () =>
      (await import('#services/sales/transactions/restore-cashiers.ts')).restoreNulledCashierIds(),
  });
}
