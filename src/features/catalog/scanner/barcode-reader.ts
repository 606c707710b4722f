// Reads barcodes from a picture: with the browser's own detector where it has one, else with ours.
import type { BarcodeDetector, BarcodeFormat } from 'barcode-detector/ponyfill';
import wasmUrl from 'zxing-wasm/reader/zxing_reader.wasm?url';
import { shortestSpelling } from '#lib/barcode.ts';

const FORMATS: BarcodeFormat[] = [
  'qr_code',
  'ean_13',
  'ean_8',
  'upc_a',
  'upc_e',
  'code_128',
  'code_39',
  'code_93',
  'itf',
];

async function openDetector(): Promise<BarcodeDetector> {
  const Native = (globalThis as { BarcodeDetector?: typeof BarcodeDetector }).BarcodeDetector;
  // Some browsers have the class and no formats behind it.
  const known = (await Native?.getSupportedFormats().catch(() => undefined)) ?? [];
  if (Native && FORMATS.every((format) => known.includes(format))) return new Native({ formats: FORMATS });

  const { BarcodeDetector: Own, prepareZXingModule, purgeZXingModule } = await import('barcode-detector/ponyfill');
  // Left alone, the package fetches its WebAssembly from a public host, which a shop without a network cannot reach.
  await prepareZXingModule({ overrides: OVERRIDES, fireImmediately: true }).catch((error: unknown) => {
    purgeZXingModule();
    throw error;
  });
  return new Own({ formats: FORMATS });
}

const OVERRIDES = { locateFile: () => wasmUrl };

/** A UPC-A is printed and stored with twelve digits; some detectors report it as an EAN-13 with a leading zero. */
const printedCode = ({ format, rawValue }: { format: string; rawValue: string }): string =>
  format === 'upc_a' || format === 'ean_13' ? shortestSpelling(rawValue) : rawValue;

/** Resolves to a function that gives the first code in a picture, or null. */
export async function openBarcodeReader() {
  const detector = await openDetector();
  return async (picture: HTMLVideoElement): Promise<string | null> => {
    const found = (await detector.detect(picture)).find(({ rawValue }) => rawValue);
    return found ? printedCode(found) : null;
  };
}
