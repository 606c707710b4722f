// Printing through the system's dialog: from a small window in a browser, through the bridge in the desktop host.
import { htmlDocument, trustedHtml } from '#lib/html.ts';
import { showInfo } from '#platform/alerts.ts';
import { PrintWindowBlockedError, printDocument, RECEIPT_FEATURES } from '#platform/print-document.ts';

/**
 * What differs between receipts and price labels; building the page, the toolbar and the error
 * handling are shared.
 */
interface WindowKind {
  features: string;
  whenBlocked: string;
  printLabel: string;
  closeLabel: string;
  styles: string;
}

/**
 * Comes before the styles of the window kind. "html body" outranks a plain "body" rule there, so
 * the centring and the grey screen background hold whatever the kind sets on body. The toolbar
 * vanishes on paper.
 */
const SHARED_STYLES = `
  * { box-sizing: border-box; }
  html body { margin: 0 auto; color: #000; }
  .toolbar { position: sticky; top: 0; z-index: 1; display: flex; gap: 8px; padding: 8px; background: inherit; }
  .toolbar button { min-height: 44px; padding: 0 14px; border: 1px solid #c4c7cc; border-radius: 10px;
    background: #fff; color: #16181d; font: 600 14px system-ui, sans-serif; white-space: nowrap; cursor: pointer; }
  .toolbar #print { flex: 1; border-color: #16181d; background: #16181d; color: #fff; }
  .toolbar button:focus-visible { outline: 2px solid #16181d; outline-offset: 2px; }
  @media screen { html body { background: #eceef1; } }
  @media print { .toolbar { display: none; } }`;

/** Between two slips in one window. */
export const NEXT_PAGE = '<hr class="next-page">';

/**
 * The class names are those that the receipt's HTML uses. The last child of a receipt-item does
 * not shrink, so a long product name wraps and the amount stays whole. In the footer, pre-line
 * keeps the line breaks of the text.
 */
const RECEIPT_WINDOW: WindowKind = {
  features: RECEIPT_FEATURES,
  whenBlocked: 'Please allow popups to print receipts',
  printLabel: '🖨️ Print Receipt',
  closeLabel: '✕ Close',
  styles: `
    @page { margin: 0; }
    body { max-width: 80mm; font: 12px/1.4 "Courier New", monospace; }
    main { padding: 5mm; background: #fff; overflow-wrap: anywhere; }
    .receipt-header { margin-bottom: 8px; padding-bottom: 8px; border-bottom: 1px dashed; text-align: center; }
    .receipt-item { display: flex; justify-content: space-between; gap: 8px; margin: 4px 0; }
    .receipt-item > :last-child { flex: none; }
    .receipt-total { margin-top: 8px; padding-top: 4px; border-top: 1px dashed; font-size: 14px; font-weight: 700; }
    .receipt-footer { margin-top: 12px; padding-top: 8px; border-top: 1px dashed; font-size: 10px; text-align: center;
      white-space: pre-line; }
    .store-name { font-size: 16px; font-weight: 700; }
    .item-detail { color: #555; font-size: 10px; }
    .text-center { text-align: center; }
    .text-right { text-align: right; }
    .text-bold { font-weight: 700; }
    .next-page { break-after: page; margin: 24px 0; border: 0; }
    .divider { margin: 8px 0; border-top: 1px dashed; }`,
};

/**
 * The sizes depend on each other: a page 58mm wide less 2mm margin on both sides leaves the 54mm
 * of a label, whose padding and border count within that width. Each label-break element starts a
 * new page, so a change of paper size must touch both the page and the label rules.
 */
const LABEL_WINDOW: WindowKind = {
  features: 'width=360,height=640',
  whenBlocked: 'Please allow popups to print price labels',
  printLabel: 'Print labels',
  closeLabel: 'Close',
  styles: `
    @page { size: 58mm 40mm; margin: 2mm; }
    body { font-family: Arial, Helvetica, sans-serif; }
    .price-label { width: 54mm; min-height: 34mm; padding: 3mm; border: 1px dashed #ccc; background: #fff;
      text-align: center; }
    .store, .sku { color: #666; font-size: 10px; }
    .store, .sku { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
    .name { font-size: 13px; font-weight: 700; line-height: 1.2; overflow-wrap: anywhere; }
    .price { font-size: 22px; font-weight: 800; letter-spacing: 0.5px; }
    .barcode-text { font: 11px monospace; letter-spacing: 2px; overflow-wrap: anywhere; }
    @media screen { main { max-width: 220px; margin: 0 auto; } .price-label { margin-bottom: 8px; } }
    @media print { .label-break { break-after: page; } }`,
};

/**
 * The html goes into the page as markup, so whoever builds it must have escaped the names and
 * other text in it. The ids "print" and "close" are what wireToolbar looks for.
 */
function pageOf(kind: WindowKind, html: string, title: string): string {
  const toolbar = `<div class="toolbar"><button id="print">${kind.printLabel}</button><button id="close">${kind.closeLabel}</button></div>`;
  return htmlDocument(title, SHARED_STYLES + kind.styles, trustedHtml(`${toolbar}<main>${html}</main>`));
}

/** Wired from here: the window inherits the page's ban on inline scripts. */
function wireToolbar(popup: Window): void {
  const printButton = popup.document.getElementById('print');
  printButton?.addEventListener('click', () => popup.print());
  // With the focus on this button, Enter prints straight away, and Escape closes the window
  // through the handler below.
  printButton?.focus();
  popup.document.getElementById('close')?.addEventListener('click', () => popup.close());
  popup.addEventListener('keydown', (event) => event.key === 'Escape' && popup.close());
}

/** False when the browser blocked the window. */
async function present(kind: WindowKind, html: string, title: string): Promise<boolean> {
  // The page holds the buttons but no script, so wireToolbar is handed along with the window's
  // size to give them their clicks.
  const preview = { features: kind.features, wire: wireToolbar };
  try {
    await printDocument(pageOf(kind, html, title), { jobName: title, preview });
    // Means that printDocument finished without an error, not that paper came out.
    return true;
  } catch (error) {
    // A blocked window is something the user can put right, so it becomes a message and false.
    // Other errors go on to the caller.
    if (!(error instanceof PrintWindowBlockedError)) throw error;
    showInfo(kind.whenBlocked);
    return false;
  }
}

/**
 * The html may hold several slips joined with NEXT_PAGE, whose page break is defined in the
 * receipt styles.
 */
export const printReceiptViaWindow = (html: string, title = 'Receipt'): Promise<boolean> =>
  present(RECEIPT_WINDOW, html, title);

/**
 * Expects labels already joined by label-break elements, as formatPriceLabelsHtml does.
 */
export const printLabelViaWindow = (html: string, title = 'Price labels'): Promise<boolean> =>
  present(LABEL_WINDOW, html, title);
