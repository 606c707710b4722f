import { attempt } from '#lib/attempt.ts';
import { findScannedProduct } from '#services/till/register/catalog.ts';
import { addDefaultUnit } from '#services/till/register/quick-step.ts';
import { useUSBBarcodeScanner } from '../shortcuts/use-barcode-scanner.ts';
import { useCatalogScope } from './use-catalog.ts';

/**
 * Adds scanned products to the cart, and gives `tell` the reason why one was not added, else null.
 * `closeSheet`: closes an open sheet that holds no input when a scan arrives.
 */
export function useScanToCart(
  tell: (refusal: string | null) => void,
  closeSheet?: () => void,
): (code: string) => Promise<void> {
  const scope = useCatalogScope();

  async function scan(code: string): Promise<void> {
    tell(null);
    const product = scope && (await attempt('[POSScreen] Scan lookup failed', () => findScannedProduct(scope, code)));
    tell(product ? addDefaultUnit(product) : `No product found for the code ${code}.`);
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
