import { attempt } from '#lib/attempt.ts';
import { showWarningToast } from '#platform/toast.ts';
import { findScannedProduct } from '#services/till/register/catalog.ts';
import { hasOpenLayer } from '#ui/index.ts';
import { useUSBBarcodeScanner } from '../shortcuts/use-barcode-scanner.ts';
import { addOne } from './product-actions.ts';
import { useCatalogScope } from './use-catalog.ts';

/** Adds scanned products to the cart. `closeSheet`: closes an open sheet that holds no input when a scan arrives. */
export function useScanToCart(closeSheet?: () => void): (code: string) => Promise<void> {
  const scope = useCatalogScope();

  async function scan(code: string): Promise<void> {
    const product = scope && (await attempt('[POSScreen] Scan lookup failed', () => findScannedProduct(scope, code)));
    if (product) addOne(product);
    else showWarningToast(`No product found for the code ${code}.`);
  }

  useUSBBarcodeScanner({
    inDialog: true,
    onScan(code) {
      closeSheet?.();
      if (hasOpenLayer() && !closeSheet) showWarningToast('Finish here first, then scan again.');
      else void scan(code);
    },
  });
  return scan;
}
