import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { resolveEvatReceiptView } from '#services/sales/fiscal/evat-view.ts';
import {
  loadFiscalArtifactForReceipt,
  loadReceiptFiscalOptions,
  noteStampPrinted,
  type ReceiptKind,
} from '#services/sales/fiscal/receipt-stamp.ts';
import { useAuthStore } from '#stores/auth-store.ts';

/** A receipt's E-VAT stamp: at once what the device holds, then what the cloud has to add. */
export function useFiscalPrintArtifact(
  saleId: string | null | undefined,
  options: ReceiptKind & { sale?: unknown } = {},
) {
  const { sale, ...kind } = options;
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const receipt = storeId ? { ...kind, storeId, saleId: saleId ?? '' } : null;
  const asked = [storeId, saleId, kind.receiptType, kind.returnId, kind.creditNoteId];

  const local = useLocalQuery(
    ['fiscal_events', 'store_settings', 'stores'],
    async () => receipt && loadReceiptFiscalOptions(receipt, { askCloud: false }),
    asked,
  );
  const fetched = useLocalQuery(
    ['fiscal_events', 'sales'],
    async () => (receipt && saleId ? loadFiscalArtifactForReceipt(receipt) : null),
    asked,
  );
  // While another receipt is being read, the last answer is not its stamp.
  const known = local.loading || local.error ? null : local.data;
  const event = (fetched.loading || fetched.error ? null : fetched.data) ?? known?.fiscal ?? null;
  const evatOn = local.data?.evatEnabled ?? false;
  const outletMode = local.data?.fiscalMode ?? null;

  function reload(): void {
    local.reload();
    fetched.reload();
  }
  return {
    event,
    evatOn,
    outletMode,
    view: resolveEvatReceiptView(event, evatOn, { outletMode, previewSeed: saleId ?? event?.id, sale }),
    loading: local.loading || fetched.loading,
    reload,
    notePrinted: async () => {
      if (event) await noteStampPrinted(event);
      reload();
    },
  };
}
