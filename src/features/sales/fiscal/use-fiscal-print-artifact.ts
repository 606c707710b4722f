/*
 * Finds the stamp to print on a receipt, along with the outlet's stamping mode. Three reads run
 * side by side: the outlet's settings, the event held on the device, and the fuller artifact. The
 * artifact wins when it is there, the local event fills in until then, and the chosen event
 * decides the receipt view.
 */
import { useKeptQuery, useLocalQuery } from '#features/shared/use-local-query.ts';
import { resolveEvatReceiptView } from '#services/sales/fiscal/evat-view.ts';
import {
  loadFiscalArtifactForReceipt,
  loadLocalFiscalEventForSale,
  loadOutletEvat,
  normalizeFiscalPrintArtifact,
  noteStampPrinted,
  type ReceiptKind,
} from '#services/sales/fiscal/receipt-stamp.ts';
import { useAuthStore } from '#state/auth-store.ts';

/**
 * Lives outside the hooks, so an outlet's answer outlasts the component that read it.
 */
const evatOfOutlets = new Map<string, Awaited<ReturnType<typeof loadOutletEvat>>>();

/** Whether the open outlet's sales are stamped, and by whom. */
export function useOutletEvat() {
  const storeId = useAuthStore((state) => state.selectedStore?.id) ?? '';
  return useKeptQuery(evatOfOutlets, (key, db) => loadOutletEvat(key, db), storeId);
}

/** A receipt's E-VAT stamp: at once what the device holds, then what the cloud has to add. */
export function useFiscalPrintArtifact(
  saleId: string | null | undefined,
  options: ReceiptKind & { sale?: unknown } = {},
) {
  // The sale only shapes the view, so it is kept out of what the loaders receive.
  const { sale, ...kind } = options;
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const receipt = storeId ? { ...kind, storeId, saleId: saleId ?? '' } : null;
  // Plain values, because the receipt object is built anew on each render and would look changed
  // every time.
  const asked = [storeId, saleId, kind.receiptType, kind.returnId, kind.creditNoteId];

  const outlet = useOutletEvat();
  const { evatEnabled: evatOn = false, fiscalMode: outletMode = null } = (!outlet.loading && outlet.data) || {};
  const local = useLocalQuery(
    async (db) => (storeId && saleId ? loadLocalFiscalEventForSale(storeId, saleId, kind, db) : null),
    asked,
  );
  const fetched = useLocalQuery(
    async (db) => (receipt && saleId ? loadFiscalArtifactForReceipt(receipt, db) : null),
    asked,
  );
  // While another receipt is being read, the last answer is not its stamp.
  const known = local.loading || local.error ? null : local.data;
  // A failed or empty fetch falls back to the local event; with neither, there is no stamp.
  const event =
    (fetched.loading || fetched.error ? null : fetched.data) ??
    (known && normalizeFiscalPrintArtifact(known, outletMode)) ??
    null;

  function reload(): void {
    outlet.reload();
    local.reload();
    fetched.reload();
  }
  return {
    event,
    evatOn,
    outletMode,
    view: resolveEvatReceiptView(event, evatOn, { outletMode, previewSeed: saleId ?? event?.id, sale }),
    loading: outlet.loading || local.loading || fetched.loading,
    reload,
    notePrinted: async () => {
      // Noted before the reload, so that the reads can pick up the change.
      if (event) await noteStampPrinted(event);
      reload();
    },
  };
}
