/** A UPC-A has twelve digits, and is the same bars as the EAN-13 with a zero before them. Scanners report either. */
export function barcodeSpellings(code: string): string[] {
  if (/^\d{12}$/.test(code)) return [code, `0${code}`];
  return /^0\d{12}$/.test(code) ? [code, code.slice(1)] : [code];
}

/** This many digits are a barcode, not a name, a price or a count. */
export const looksLikeBarcode = (text: string): boolean => /^\d{8,}$/.test(text);

/** By its check digit, as printed on goods: a phone number has none. Eight digits may be a date. */
export function isPrintedBarcode(text: string): boolean {
  const sum = [...text].reverse().reduce((total, digit, place) => total + Number(digit) * (place % 2 ? 3 : 1), 0);
  return /^\d{12,14}$/.test(text) && sum % 10 === 0;
}

/** The product for a scanned or typed code: by its whole barcode, else its whole SKU. */
export function findByCode<Item extends { barcode: string | null; sku: string | null }>(
  items: readonly Item[],
  code: string,
): Item | undefined {
  const typed = code.trim();
  if (!typed) return undefined;
  // Caps Lock also inverts the case of a scanner's letters.
  const upper = typed.toUpperCase();
  const spellings = barcodeSpellings(upper);
  return (
    items.find(({ barcode }) => barcode === typed) ??
    items.find(({ sku }) => sku === typed) ??
    items.find(
      ({ barcode, sku }) => (barcode && spellings.includes(barcode.toUpperCase())) || sku?.toUpperCase() === upper,
    )
  );
}

/** For a search by parts of a text, where the shorter spelling finds both. */
export const shortestSpelling = (text: string): string => (/^0\d{12}$/.test(text) ? text.slice(1) : text);
