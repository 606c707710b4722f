/** A UPC-A has twelve digits, and is the same bars as the EAN-13 with a zero before them. Scanners report either. */
export function barcodeSpellings(code: string): string[] {
  if (/^\d{12}$/.test(code)) return [code, `0${code}`];
  return /^0\d{12}$/.test(code) ? [code, code.slice(1)] : [code];
}

/** A spreadsheet takes a code of digits for a number, and the zeros before it away. */
export const withoutLeadingZeros = (code: string): string =>
  /^\d+$/.test(code) ? code.replace(/^0+(?=\d)/, '') : code;

/** This many digits are a barcode, not a name, a price or a count. */
export const looksLikeBarcode = (text: string): boolean => /^\d{8,}$/.test(text);

/** By its check digit, as printed on goods: a phone number has none. Eight digits may be a date. */
export function isPrintedBarcode(text: string): boolean {
  const sum = [...text].reverse().reduce((total, digit, place) => total + Number(digit) * (place % 2 ? 3 : 1), 0);
  return /^\d{12,14}$/.test(text) && sum % 10 === 0;
}

/** Why a barcode may not scan, and what it was if only its zeros are missing. Codes that a shop made up are left alone. */
export function barcodeDoubt(code: string): { message: string; likely?: string } | null {
  if (!/^\d{10,14}$/.test(code) || isPrintedBarcode(code)) return null;
  const likely = code.padStart(12, '0');
  if (code.length < 12 && isPrintedBarcode(likely)) return { message: `Barcode ${code} has lost its zero`, likely };
  if (code.length === 10) return null;
  if (code.length === 11) return { message: `Barcode ${code} has 11 digits: one is missing` };
  return { message: `The last digit of barcode ${code} does not fit the others` };
}

/** For whoever is about to save it. */
export function barcodeWarning(code: string): string | undefined {
  const doubt = barcodeDoubt(code.trim());
  return doubt ? `${doubt.message}. It will not scan.` : undefined;
}

/** Printed in groups, it is scanned in one piece. */
export const typedBarcode = (text: string): string => (/^[\d\s]+$/.test(text) ? text.replace(/\s/g, '') : text);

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
