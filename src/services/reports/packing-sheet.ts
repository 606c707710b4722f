/*
 * Builds the printable sheet for one packing page and returns it as a complete HTML document in a
 * string. The page supplies the customer, the product totals and the orders, while the checklist
 * only decides what counts as packed. Product rows and order sections are made first and then set
 * into the body. Nothing is stored or fetched; apart from its arguments it reads just the clock.
 */
import { formatStoreDate, formatStoreDateTime } from '#lib/calendar/index.ts';
import { html, htmlDocument } from '#lib/html.ts';
import { formatCurrency } from '#lib/money.ts';
import { nowIso } from '#lib/time.ts';
import { countText } from '#lib/trade/goods/unit-counts.ts';
import { suppliedLines } from '#lib/trade/orders/short-supply.ts';
import {
  formatPackingPageDates,
  getPackedItemCount,
  getPackingChecklistKey,
  type PackingChecklist,
  type PackingPage,
} from '#services/sales/fulfillment/packing/pages.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import { suppliedCents } from '#services/sales/records/linked-money.ts';

/**
 * `break-inside: avoid` asks the printer to keep an order's section on one sheet of paper.
 */
const STYLES = `body { font: 13px/1.45 system-ui, sans-serif; margin: 24px } h1 { font-size: 20px; margin: 0 }
  h2, h3 { margin: 18px 0 4px } p { margin: 2px 0 } section { break-inside: avoid }
  table { width: 100%; margin-top: 12px; border-collapse: collapse }
  th, td { padding: 6px 8px; border-bottom: 1px solid #bbb; text-align: left }`;

export function buildPackingSheet(
  page: PackingPage,
  checklist: PackingChecklist,
  { currency, timeZone }: { currency: string; timeZone: string },
): string {
  const title = `Packing Sheet - ${page.customer}`;
  // Ticks are looked up by page id and item key together, so a product ticked on another page does
  // not show here. A key that the checklist lacks reads "Pending".
  const rows = page.aggregatedItems.map(
    (item) => html`<tr>
      <td>${checklist[getPackingChecklistKey(page.id, item.key)] ? 'Packed' : 'Pending'}</td>
      <td>${item.productName}</td><td>${item.packs}</td><td>${item.orderCount} order(s)</td>
    </tr>`,
  );
  // Amount and lines both go through the supplied helpers, not the order's own total and items, so
  // that they agree with each other. A missing address leaves an empty paragraph.
  const orders = page.orders.map(
    (order) => html`<section>
      <h3>${fulfillmentStatusLabel(order.fulfillmentStatus)}</h3>
      <p>${formatStoreDate(order.expectedDeliveryAt, timeZone)} | ${formatCurrency(suppliedCents(order), currency)}</p>
      <p>${order.deliveryAddress ?? ''}</p>
      <ul>${suppliedLines(order.items).map((item) => html`<li>${item.productName} x${countText({ quantity: item.selectedQuantity, unit: item.selectedUomName ?? '' })}</li>`)}</ul>
    </section>`,
  );
  const body = html`<h1>${title}</h1>
    <p>Generated ${formatStoreDateTime(nowIso(), timeZone)}</p>
    <h2>${page.customer}</h2>
    <p>${page.institution} | ${page.customerPhone ?? 'No phone'}</p>
    <p>${formatPackingPageDates(page)} | ${page.totalQuantity} qty to pack</p>
    <p>${getPackedItemCount(page, checklist)}/${page.aggregatedItems.length} checklist lines packed</p>
    <table>
      <thead><tr><th>Status</th><th>Product</th><th>Quantity</th><th>Orders</th></tr></thead>
      <tbody>${rows}</tbody>
    </table>
    ${orders}`;
  return htmlDocument(title, STYLES, body);
}
