// The script of customer-display.html. Whatever the till sends is placed as text, never as markup.
import { asRecord, asText } from '../values.ts';

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const one = (selector: string) => document.querySelector(selector) as HTMLElement;

function element(tag: string, className: string, ...children: (Node | string)[]): HTMLElement {
  const made = Object.assign(document.createElement(tag), { className });
  made.append(...children);
  return made;
}

/**
 * The amount is cents divided by 100: 1250 becomes 12.5 and shows as 12.50 with its currency. What
 * Number cannot read counts as 0. A malformed currency code makes toLocaleString throw, and the
 * bare amount with two decimals is shown instead.
 */
function formatMoney(cents: unknown, currency: string): string {
  const amount = (Number(cents) || 0) / 100;
  try {
    return amount.toLocaleString(undefined, { style: 'currency', currency, minimumFractionDigits: 2 });
  } catch {
    return amount.toFixed(2);
  }
}

let logo: HTMLImageElement | null = null;

/** The initial stands in until the picture has loaded, and for good when it fails. */
function showLogo(storeName: string, url: string): void {
  const box = one('#logo');
  // An update with the same address keeps the picture it has, loaded or still loading. The
  // attribute is compared because the src property would give back the resolved address.
  if (logo?.getAttribute('src') !== url) {
    const picture = url ? Object.assign(new Image(), { src: url, alt: '' }) : null;
    // A picture that arrives after another address took its place no longer equals logo and is
    // dropped.
    picture?.addEventListener('load', () => logo === picture && box.replaceChildren(picture));
    logo = picture;
  }
  const initial = [...storeName.trim()][0]?.toUpperCase() ?? 'P';
  // naturalWidth is 0 while the picture loads and after it failed, so the initial shows in both
  // cases.
  box.replaceChildren(logo?.naturalWidth ? logo : initial);
}

function row(item: unknown, currency: string): HTMLElement {
  const { name, quantity, unitLabel, lineTotalCents } = asRecord(item);
  return element(
    'li',
    'row',
    element('span', 'name', asText(name)),
    element('span', 'quantity', `${Number(quantity) || 0} ${asText(unitLabel)}`.trim()),
    element('span', 'amount', formatMoney(lineTotalCents, currency)),
  );
}

function renderCustomerDisplay(given: unknown): void {
  const state = asRecord(given);
  const storeName = asText(state.storeName) || 'Welcome';
  const currency = asText(state.currencyCode) || 'GHS';
  // Any mode but 'cart' counts as no items, so an idle state and an empty cart both show the idle
  // view.
  const items: unknown[] = state.mode === 'cart' && Array.isArray(state.items) ? state.items : [];

  for (const place of all('.store-name')) place.textContent = storeName;
  showLogo(storeName, asText(state.logoUrl));
  one('#idle').hidden = items.length > 0;
  one('#cart').hidden = items.length === 0;

  const rows = one('#rows');
  rows.replaceChildren(...items.map((item) => row(item, currency)));
  one('#total').textContent = formatMoney(state.totalCents, currency);
  // Must follow the replacement of the rows: scrollHeight is then that of the new list, and its
  // last row comes into view.
  rows.scrollTop = rows.scrollHeight;
}

renderCustomerDisplay({ mode: 'idle' });
Object.assign(globalThis, { renderCustomerDisplay });
// Without the preload bridge the page simply keeps the idle view drawn above.
globalThis.customerDisplayAPI?.onUpdate(renderCustomerDisplay);
