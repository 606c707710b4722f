/*
 * Generates products, customers and paid cash sales in bulk and writes their rows straight into
 * the tables with insertUnlogged. growDemoBusiness does it all in one write, handing a counter to
 * addProduct, addCustomer and addSale; ids, names, prices and quantities follow from that counter,
 * so a second call produces the same ids again. Sale lines do not read products back but rebuild
 * them from their number with grownGood, which must therefore stay a pure function of it. The
 * purchase count of the walk-in customer and the expiry of the cursors come after the rows, once
 * for the whole batch.
 */
import { hyphenateUuid } from '#lib/ids.ts';
import { DAY_MS, toIso } from '#lib/time.ts';
import { sumBy } from '#lib/values.ts';
import type { Cloud } from '../core/cloud.ts';
import { insertUnlogged } from '../core/rows.ts';
import { stageMetadata } from '../sales/stages.ts';
import { recountPurchases } from '../sales/transactions.ts';
import { floorId } from '../stock/locations.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, DEMO_PEOPLE, demoCustomerId, demoProductId, demoUnitId } from './business.ts';
import { DEMO_GOODS, type DemoGood, ean13, shortUnit } from './goods.ts';
import { taxesIn } from './record-sale.ts';
import { shelfLabelId } from './seed-catalog.ts';

/**
 * These constants bear the names of table columns so that they can be dropped into the row
 * literals as they are.
 */
const store_id = DEMO_OUTLETS.adum.id;
const merchant_id = DEMO_BUSINESS.id;
const location_id = floorId(store_id);
const customer_id = demoCustomerId('walkin');

/**
 * Sixteen brands over 61 demo goods give 976 different names before grownGood has to raise the
 * number at the end.
 */
const BRANDS = 'Adom Akoma Asempa Dede Ewura Fako Gye Kente Nkosuo Obaa Odo Oseikrom Sankofa Sika Tema Volta'.split(
  ' ',
);
/**
 * In base units, written both to the inventory row and to the floor's balance so that the two
 * agree. addSale moves no stock, so the figure stands however many sales are added.
 */
const STOCK = 500;

/**
 * A kind's position becomes the first digit of its ids, which keeps product 5 and sale 5 apart.
 * Reordering the list changes the ids, and an eleventh kind would take two digits and make them
 * too long.
 */
const KINDS = ['product', 'unit', 'balance', 'sale', 'line', 'customer'] as const;

/** Ids that need no hashing, of which there are some hundred thousand. */
const grownId = (kind: (typeof KINDS)[number], n: number): string =>
  hyphenateUuid(`${KINDS.indexOf(kind)}000000000004000800${n.toString(16).padStart(13, '0')}`);

/**
 * The ids are worked out once per demo good here, because grownGood runs for each product and
 * again for each line sold.
 */
const MODELS = DEMO_GOODS.map((good) => ({
  ...good,
  id: demoProductId(good.sku),
  uom_id: demoUnitId(good.unit),
  shelfId: shelfLabelId(good.shelf),
}));

type Good = DemoGood & { id: string; uom_id: string; shelfId: string };

/**
 * Goes through all models under one brand before taking the next. Number 0 is "Adom perfumed rice
 * 1 kg no. 1" with SKU GR-000001; number 61 starts the second round with "Akoma"; number 976 is
 * back at "Adom", now as "no. 2".
 */
function grownGood(n: number): Good {
  const model = MODELS[n % MODELS.length] as Good;
  const round = Math.floor(n / MODELS.length);
  const name = `${BRANDS[round % BRANDS.length]} ${model.name.toLowerCase()} no. ${Math.floor(round / BRANDS.length) + 1}`;
  return { ...model, id: grownId('product', n), sku: `GR-${String(n + 1).padStart(6, '0')}`, name };
}

function addProduct(cloud: Cloud, n: number, at: string): void {
  const { id: product_id, name, sku, uom_id, shelfId, priceCents, costCents } = grownGood(n);
  const home = { store_id, tenant_id: store_id, merchant_id, catalog_id: DEMO_BUSINESS.catalogId };
  // Twelve digits before the check digit, with a beginning other than the one barcodeOf uses, so a
  // grown product cannot get the barcode of a demo good.
  const product = {
    id: product_id,
    name,
    sku,
    barcode: ean13(`60310${String(n).padStart(7, '0')}`),
    shelf_label_id: shelfId,
  };
  insertUnlogged(
    cloud,
    'products',
    { ...home, ...product, base_uom_id: uom_id, price_cents: priceCents, cost_cents: costCents },
    at,
  );
  // The base unit is the only one a grown product gets: the packs of its model are not written.
  const unit = {
    id: grownId('unit', n),
    product_id,
    uom_id,
    sell_price_cents: priceCents,
    is_default_sell: 1,
    is_default_pos: 1,
  };
  insertUnlogged(cloud, 'product_uom_stacks', unit, at);
  insertUnlogged(cloud, 'store_products', { store_id, product_id }, at);
  insertUnlogged(cloud, 'inventory', { product_id, store_id, tenant_id: store_id, quantity: STOCK }, at);
  insertUnlogged(
    cloud,
    'inventory_balances',
    { id: grownId('balance', n), product_id, store_id, location_id, quantity_base: STOCK },
    at,
  );
}

const FIRST_NAMES = 'Abena Adjoa Afia Akosua Ama Efua Esi Kofi Kojo Kwabena Kwaku Kwame Kwasi Yaa Yaw'.split(' ');
const LAST_NAMES = 'Agyei Amoah Appiah Asante Boateng Darko Frimpong Mensah Ofori Osei Owusu Sarpong Yeboah'.split(' ');
const TOWNS = 'Adum Asafo Asokwa Bantama Kejetia Suame Tafo'.split(' ');

function addCustomer(cloud: Cloud, n: number, at: string): void {
  // The lists have 15, 13 and 7 entries, so the same counter pairs them differently each time
  // round: first and last name repeat together only after 195 customers, and the number behind
  // them keeps even those apart.
  const oneOf = (names: string[]) => names[n % names.length];
  const name = `${oneOf(FIRST_NAMES)} ${oneOf(LAST_NAMES)} ${n + 1}`;
  const phone = `+23320${String(n).padStart(7, '0')}`;
  insertUnlogged(cloud, 'customers', { id: grownId('customer', n), store_id, name, phone, town: oneOf(TOWNS) }, at);
}

const SOURCE = { type: 'till', platform: 'pos', channel: 'in_store', fulfillment_mode: 'take_now' };
const SOURCE_JSON = JSON.stringify(SOURCE);
const METADATA_JSON = JSON.stringify({ source: SOURCE, ...stageMetadata('delivered') });

function addSale(cloud: Cloud, n: number, goods: Good[], at: string): void {
  const id = grownId('sale', n);
  const lines = goods.map(({ id: product_id, name, unit, uom_id, priceCents }, index) => {
    // Runs through 1, 2 and 3, shifted by one for each further line.
    const quantity = 1 + ((n + index) % 3);
    const subtotal_cents = quantity * priceCents;
    const quantities = {
      quantity,
      selected_quantity: quantity,
      base_quantity: quantity,
      selected_uom_id: uom_id,
      selected_uom_name: unit,
      selected_uom_abbreviation: shortUnit(unit),
    };
    const money = { unit_price_cents: priceCents, subtotal_cents, tax_cents: taxesIn(subtotal_cents).cents };
    // A sale has at most three lines, so steps of four leave each line a number of its own: sale 2
    // uses 8, 9 and 10.
    return { id: grownId('line', n * 4 + index), product_id, product_name: name, ...quantities, ...money };
  });
  // Prices include tax, so the lines add up to the total and the subtotal is what remains after
  // taking the tax out.
  const [total_cents, tax_cents] = [
    sumBy(lines, (line) => line.subtotal_cents),
    sumBy(lines, (line) => line.tax_cents),
  ];
  const shared = {
    id,
    store_id,
    customer_id,
    cashier_id: DEMO_PEOPLE.akosua.id,
    payment_method: 'cash',
    subtotal_cents: total_cents - tax_cents,
    tax_cents,
    total_cents,
  };
  const paid = {
    buyer_payment_status: 'paid',
    amount_paid_cents: total_cents,
    buyer_paid_at: at,
    store_funds_status: 'received',
    store_funds_received_at: at,
  };
  const done = {
    fulfillment_status: 'delivered',
    lifecycle_status: 'completed',
    placed_at: at,
    legacy_transaction_id: id,
    version: 2,
  };

  insertUnlogged(
    cloud,
    'transactions',
    { ...shared, total_amount_cents: total_cents, payment_status: 'completed', metadata: METADATA_JSON },
    at,
  );
  insertUnlogged(cloud, 'sales', { ...shared, ...paid, ...done, merchant_id, source: SOURCE_JSON }, at);
  insertUnlogged(cloud, 'sale_tenders', { id, tender_cents: total_cents, till_status: 'completed' }, at);
  // Each line is stored under the transaction and under the sale, with the same id in both tables.
  for (const line of lines) {
    insertUnlogged(cloud, 'transaction_items', { ...line, transaction_id: id }, at);
    insertUnlogged(cloud, 'sale_items', { ...line, sale_id: id }, at);
  }
}

interface Growth {
  products?: number;
  sales?: number;
  customers?: number;
  /** Over how many past days the sales are spread. A snapshot carries the last 180: by default all of them. */
  days?: number;
}

/**
 * Makes Adum a large shop: adds that many products ("GR-000001" and on), customers, and paid cash sales of one to three lines.
 * They pass the feed by, so every device must download the outlet afterwards.
 */
export function growDemoBusiness(cloud: Cloud, { products = 0, sales = 0, customers = 0, days = 170 }: Growth): void {
  const spanMs = days * DAY_MS;
  const startMs = cloud.now() - spanMs;
  // Without grown products the sales fall back on the demo goods themselves, under their real ids.
  const goodAt = (n: number) => (products > 0 ? grownGood(n % products) : (MODELS[n % MODELS.length] as Good));
  cloud.write(() => {
    for (let n = 0; n < products; n += 1) addProduct(cloud, n, toIso(startMs));
    for (let n = 0; n < customers; n += 1) addCustomer(cloud, n, toIso(startMs));
    for (let n = 0; n < sales; n += 1) {
      // The strides spread the sales over the goods. With the 61 demo goods, sale 2 takes numbers
      // 14, 45 and 76, the last wrapping round to 15.
      const goods = Array.from({ length: 1 + (n % 3) }, (_, line) => goodAt(n * 7 + line * 31));
      addSale(cloud, n, goods, toIso(startMs + (spanMs * n) / sales));
    }
    // All grown sales belong to the walk-in customer, so one recount at the end covers them.
    recountPurchases(cloud, customer_id);
    cloud.logChanges();
    cloud.log.expireAllCursors(cloud.now());
  });
}
