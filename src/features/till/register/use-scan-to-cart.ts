import { attempt } from '#lib/attempt.ts';
import { hideToast, showWarningToast } from '#platform/toast.ts';
import { findScannedProduct } from '#services/till/register/catalog.ts';
import { addDefaultUnit } from '#services/till/register/quick-step.ts';
import { useUSBBarcodeScanner } from '../shortcuts/use-barcode-scanner.ts';
import { useCatalogScope } from './use-catalog.ts';

/** Adds scanned products to the cart. `closeSheet`: closes an open sheet that holds no input when a scan arrives. */
export function useScanToCart(closeSheet?: () => void): (code: string) => Promise<void> {
  const scope = useCatalogScope();

  async function scan(code: string): Promise<void> {
    hideToast();
    const product = scope && (await attempt('[POSScreen] Scan lookup failed', () => findScannedProduct(scope, code)));
    const refusal = product ? addDefaultUnit(product) : `No product found for the code ${code}.`;
    // With a queue one looks at the goods, and would let the item leave unpaid.
    if (refusal) showWarningToast(refusal, { duration: 'lasting' });
  }

  useUSBBarcodeScanner({
    inDialog: closeSheet !== undefined,
    onScan(code) {
      closeSheet?.();
      void scan(code);
    },
  });
  return scan;
}
