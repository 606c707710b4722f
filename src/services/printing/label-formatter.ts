// One shelf label, for a thermal printer and as HTML.
import { html } from '#lib/html.ts';
import { formatCurrency } from '#lib/money.ts';
import { firstText } from '#lib/values.ts';
import { PAPER_CONFIG, type PaperSize } from '#platform/bridge/paper.ts';
import { ESCPOS, LF } from './escpos/commands.ts';
import { getProfileById } from './escpos/profiles.ts';
import { printable } from './escpos/text.ts';

export interface PriceLabel {
  productId?: string | null;
  name?: string | null;
  priceCents?: number | null;
  /**
   * The one required field. Without a name the label says "Product", and a missing price is
   * printed as zero.
   */
  currencyCode: string;
  storeName?: string | null;
  sku?: string | null;
  barcode?: string | null;
}

interface FormattedLabel {
  escpos: string;
  html: string;
  /**
   * The value as chosen from the label. The bars may carry less, since code128 drops characters
   * outside printable ASCII and cuts at 32.
   */
  encodeValue: string;
}

/**
 * The barcode comes first, then the SKU, then the first 16 characters of the product id. Without
 * any of them the result is empty and the label gets no bars.
 */
export const resolveLabelEncodeValue = ({ barcode, sku, productId }: PriceLabel): string =>
  firstText(barcode, sku)?.trim() ?? (productId ?? '').trim().slice(0, 16);

function shorten(text: string, columns: number): string {
  // Splits by code point, so a cut does not halve a surrogate pair. The ellipsis takes the place
  // of the last column: "Biscuits" in 5 columns becomes "Bisc…".
  const characters = [...printable(text).trim()];
  return (characters.length > columns ? [...characters.slice(0, columns - 1), '…'] : characters).join('');
}

/** Two lines at most; words beyond them are dropped. */
function nameLines(name: string, columns: number): string[] {
  const lines: string[] = [];
  for (const word of printable(name).trim().split(/\s+/)) {
    // For the first word there is no line yet and this text is meaningless; the length check below
    // keeps it from being used.
    const joined = `${lines.at(-1)} ${word}`;
    if (lines.length > 0 && [...joined].length <= columns) lines[lines.length - 1] = joined;
    else lines.push(shorten(word, columns));
  }
  return lines.slice(0, 2);
}

/** A printer draws nothing unless the data names its code set; a brace of the text is written twice. */
function code128(value: string): string {
  // Cutting before the braces are doubled keeps a pair from being split. Text with nothing left,
  // such as "ɛɔŋ", becomes "N/A".
  const text = value.replace(/[^ -~]/g, '').slice(0, 32) || 'N/A';
  // Set C needs an even number of digits, at least six here. "16034000181149" becomes the seven
  // bytes 16, 3, 40, 0, 18, 11 and 49.
  if (!/^(\d\d){3,}$/.test(text)) return `{B${text.replaceAll('{', '{{')}`;
  // Two digits to a symbol, or a carton's fourteen would be wider than narrow paper.
  return `{C${text.replace(/\d\d/g, (pair) => String.fromCharCode(Number(pair)))}`;
}

/**
 * Height, bar width and text position are settings that the printer applies to the next barcode,
 * so they must come before the command that draws it.
 */
const barcode = (system: number, data: string, barDots = 2): string =>
  ESCPOS.BARCODE_HEIGHT(60) + ESCPOS.BARCODE_WIDTH(barDots) + ESCPOS.BARCODE_TEXT_BELOW + ESCPOS.BARCODE(system, data);

function barcodeOf(value: string, paperSize: PaperSize): string {
  // Thirteen or eight digits go out as EAN with the default two dots per bar. Other values,
  // including numbers of another length, become Code 128.
  if (/^\d{13}$/.test(value)) return barcode(ESCPOS.EAN13, value);
  if (/^\d{8}$/.test(value)) return barcode(ESCPOS.EAN8, value);
  const data = code128(value);
  // Eleven bars a symbol, start, check and stop included. A printer leaves out a code that is wider than its paper.
  const bars = 11 * (data.length + 1) + 2;
  // Sixteen characters in set B make 18 with the prefix, so 11 × 19 + 2 = 211 bars. At two dots
  // that is 422, too wide for a line of 384, and the bars go down to one dot.
  return barcode(ESCPOS.CODE128, data, 2 * bars <= PAPER_CONFIG[paperSize].dotsPerLine ? 2 : 1);
}

export function formatPriceLabel(label: PriceLabel, paperSize: PaperSize = '58mm', profileId?: string): FormattedLabel {
  const columns = PAPER_CONFIG[paperSize].charactersPerLine;
  const encodeValue = resolveLabelEncodeValue(label);
  const store = label.storeName?.trim();
  const name = nameLines(firstText(label.name) ?? 'Product', columns);
  const price = formatCurrency(label.priceCents ?? 0, label.currencyCode);
  // A SKU that is already the encoded value stands below the bars, so it is not printed a second
  // time.
  const sku = label.sku?.trim() === encodeValue ? '' : label.sku?.trim();

  // Missing parts are undefined or empty, and join turns both into nothing. Each part sets the
  // size or weight it needs, so leaving one out does not change how the next one looks. The SKU
  // gives up five columns to its "SKU: " prefix.
  const escpos = [
    getProfileById(profileId).commands.init + ESCPOS.ALIGN_CENTER,
    store && ESCPOS.NORMAL_SIZE + shorten(store, columns) + LF,
    ESCPOS.BOLD_ON + name.join(LF) + LF + ESCPOS.BOLD_OFF,
    ESCPOS.DOUBLE_SIZE + printable(price) + LF + ESCPOS.NORMAL_SIZE,
    encodeValue && LF + barcodeOf(encodeValue, paperSize) + LF,
    sku && `${ESCPOS.NORMAL_SIZE}SKU: ${shorten(sku, columns - 5)}${LF}`,
    ESCPOS.FEED_LINES(2) + ESCPOS.CUT_PARTIAL,
  ].join('');

  // The keys become the class names that the label window styles, and their order is the order on
  // the label. Renaming one here loses its style there.
  const blocks = { store, name: name.join(' '), price, 'barcode-text': encodeValue, sku: sku && `SKU: ${sku}` };
  const shown = Object.entries(blocks).flatMap(([kind, text]) =>
    text ? html`<div class="${kind}">${text}</div>` : [],
  );
  return { escpos, html: String(html`<div class="price-label">${shown}</div>`), encodeValue };
}

/**
 * The break stands between labels and not after the last, which would otherwise add an empty page.
 */
export const formatPriceLabelsHtml = (labels: readonly FormattedLabel[]): string =>
  labels.map((label) => label.html).join('<div class="label-break"></div>');

export const labelFormatter = { formatPriceLabel, formatPriceLabelsHtml, resolveLabelEncodeValue };
