// Whatever people fill in on one device stands on the next.
import * as v from 'valibot';
import { expect, test } from 'vitest';
import { getRow, updateRow } from '#db/rows.ts';
import type { ColumnSpec } from '#db/schema/declare.ts';
import { type EnteredColumn, enteredColumns, type Row, type TableName, tableOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { nowIso } from '#lib/time.ts';
import { asRecord, omit, pick } from '#lib/values.ts';
import { publishBulkProducts } from '#services/catalog/bulk/publish.ts';
import { createCategory } from '#services/catalog/category-service.ts';
import { createUnitOnDevice } from '#services/catalog/global-units.ts';
import { parseBulkProductsCsv } from '#services/catalog/offered.ts';
import { productService } from '#services/catalog/product-service.ts';
import { PRODUCT_COLUMNS, toProductFields } from '#services/catalog/products/product-columns.ts';
import { loadProductDetails } from '#services/catalog/products/product-details.ts';
import {
  checkDetailsEdit,
  checkPriceEdit,
  saveProductEdits,
  storedDetailInputs,
  storedPriceInputs,
} from '#services/catalog/products/product-edits.ts';
import { placeOnShelf } from '#services/catalog/products/shelf-place.ts';
import { buildInventoryCsv } from '#services/catalog/stock/inventory-csv.ts';
import { queryInventoryGridCsvRows, withUnitNames } from '#services/catalog/stock/inventory-grid.ts';
import { WithId } from '#services/cloud/reply.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { startDutySession } from '#services/field/duty-session-service.ts';
import { saveFieldPlanTargets } from '#services/field/plan/field-plan-api.ts';
import { beginVisit } from '#services/field/visits/begin-visit.ts';
import { endVisit } from '#services/field/visits/end-visit.ts';
import { FLOOR_QTY_PLAN } from '#services/inventory/qty-plan.ts';
import { type DepartmentEdit, institutionService } from '#services/merchant/institutions.ts';
import { putSetting } from '#services/merchant/outlet-config/writes.ts';
import { enqueueStoreSettingsSync } from '#services/outbox/offered.ts';
import { createPartner } from '#services/partners/partners-api.ts';
import { createPriceBook } from '#services/partners/price-books-api.ts';
import { saveProductPriceTiers } from '#services/warehouse/price-tiers.ts';
import { getProductUomStack, saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { DEMO_BUSINESS, DEMO_PEOPLE, demoCustomerId, demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';

const { cloud, storeId, sync, newDevice } = useSyncedDevice();
/**
 * Rows of the demo data that the cloud already has, used where a table needs a product or a unit
 * that exists.
 */
const [rice, bag] = [demoProductId('NP-101'), demoUnitId('Bag')];

/** Neither blank nor the default, so that nobody else can have put it there. */
function sampleOf(column: string, { kind, default: fallback }: ColumnSpec): string | number {
  // Comes before the test on the kind, as a phone number has to look like one and "Some phone"
  // does not.
  if (column.endsWith('phone')) return '+233244000099';
  if (kind === 'text') return `Some ${column}`;
  if (kind === 'json') return `{"some":"${column}"}`;
  if (kind === 'time') return '2026-01-02T03:04:05.000Z';
  // A flag gets the opposite of its default: 1 becomes 0, and 0 or no default becomes 1. Other
  // kinds get 12.
  return kind === 'flag' ? 1 - Number(fallback ?? 0) : 12;
}

type Filled<T extends TableName> = Pick<Row<T>, EnteredColumn<T>>;

/** Every column that people fill in; `fixed` has those that take no value at will. */
function filled<T extends TableName>(table: T, fixed: Partial<Filled<T>> = {}): Filled<T> {
  const { columns } = tableOf(table);
  const samples = enteredColumns(table).map((name) => [name, sampleOf(name, columns[name]!.spec)]);
  // The fixed values come last and so replace the samples, which are made for every column first.
  return { ...Object.fromEntries(samples), ...fixed };
}

/** Columns under the names that a form has for them. */
const formOf = (columns: object): any =>
  Object.fromEntries(
    Object.entries(columns).map(([name, value]) => [name.replace(/_(.)/g, (_, letter) => letter.toUpperCase()), value]),
  );

/**
 * The code serves as SKU and barcode, so each way of writing a product needs one of its own. The
 * prices have to agree: 12 % of 5000 is 600, which leaves 4400. `typed` is what the row must hold
 * in the end, `form` the same under the names the service takes.
 */
function filledProduct(code: string) {
  const typed = filled('products', {
    sku: code,
    barcode: code,
    price_cents: 5000,
    is_active: 1,
    base_uom_id: demoUnitId('Bag'),
    discount_percentage: 12,
    discount_price_cents: 4400,
    discount_start_date: '2026-01-02T00:00:00.000Z',
    discount_end_date: '2026-01-09T00:00:00.000Z',
    expires_on: '2026-12-31',
    expiry_kind: 'best_before',
  });
  const form: any = { ...toProductFields(typed), specValues: JSON.parse(typed.spec_values) };
  return { typed, form };
}

/** What the file of the inventory tab has of a product. */
async function fileOf(productId: string): Promise<string> {
  const rows = await queryInventoryGridCsvRows(FLOOR_QTY_PLAN, { storeId, activityFilter: 'all' });
  return buildInventoryCsv(await withUnitNames(rows.filter(({ id }) => id === productId)), true);
}

/**
 * The columns that a product file carries. A column is left out only if `imported` is null or
 * `isListed` is false; where neither is stated, it counts as carried.
 */
const IN_FILES = Object.entries(PRODUCT_COLUMNS).flatMap(([column, fact]) => {
  const { imported, isListed } = asRecord(fact);
  return imported === null || isListed === false ? [] : column;
});

/**
 * A table without entered columns becomes never and drops out. KINDS must have a key for each that
 * is left, so a table that gets its first entered column does not compile until a way to write it
 * is added.
 */
type EnteredTable = { [T in TableName]: [EnteredColumn<T>] extends [never] ? never : T }[TableName];

/** Each writes one row as its screen does, and answers its key and what was typed. */
const KINDS: Record<EnteredTable, (() => Promise<[key: string | object, typed: object]>)[]> = {
  customers: [
    async () => {
      // A person has no institution_id of this kind, and the sample text would point at a customer
      // that does not exist.
      const fixed = { phone: '+233244000001', party_type: 'person', institution_id: null, is_active: 1 };
      const typed = filled('customers', fixed);
      const { id } = await createCustomer({ ...typed, party_type: 'person', store_id: storeId });
      return [id, typed];
    },
    async () => {
      const { id } = await createCustomer({ name: 'Clinic', store_id: storeId });
      // Sends the bare customer first, so that the update goes up as a change to a row the cloud
      // already has and not as part of its creation.
      await sync();
      const links = { party_type: 'institution', employer_institution_id: null, department_id: null };
      const typed = filled('customers', { ...links, phone: '+233244000002', email: 'clinic@mail.test', is_active: 1 });
      await updateCustomer(id, { ...typed, party_type: 'institution' });
      return [id, typed];
    },
  ],
  customer_profiles: [
    async () => {
      const typed = filled('customer_profiles');
      const shop = { name: 'Shop', phone: '+233244000003', store_id: storeId };
      const { id } = await createCustomer({ ...shop, ...typed, kind: 'business', party_type: 'business' });
      await sync();
      // The row to compare is the profile, not the customer, so its key is read from the
      // customer's row.
      return [(await getRow('customers', id))!.profile_id!, typed];
    },
  ],
  products: [
    async () => {
      const { typed, form } = filledProduct('first');
      return [(await productService.create({ ...form, storeId })).id, typed];
    },
    async () => {
      const { typed, form } = filledProduct('second');
      const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200 });
      await sync();
      // Nearly everything is filled in by this update, whereas the case above does it all in the
      // creation.
      await productService.update({ ...form, id });
      return [id, typed];
    },
    // On its page.
    async () => {
      const { typed, form } = filledProduct('third');
      const { id } = await productService.create({ storeId, name: 'Gari', priceCents: 200, baseUomId: bag });
      await sync();
      const details = (await loadProductDetails(id, storeId))!;
      const inputs = { ...form, taxExempt: true, threshold: typed.low_stock_threshold, thresholdUomId: bag };
      // The stored inputs lie beneath the typed ones, so whatever the form leaves out keeps its
      // present value. Both checks are made against the details as loaded, before either edit is
      // saved.
      const edits = [
        checkPriceEdit(details, { ...storedPriceInputs(details), ...form }),
        await checkDetailsEdit(details, { ...storedDetailInputs(details), ...inputs }),
      ];
      await saveProductEdits(
        details.product,
        edits.filter((edit) => edit !== null),
      );
      // Its shelf is the outlet's own.
      return [id, omit(typed, ['shelf_label_id'])];
    },
    // From one outlet's file into another's catalog.
    async () => {
      const { typed, form } = filledProduct('fourth');
      // The shelf has to be a category that exists, so one is created instead of using the sample
      // text.
      const { id: shelf_label_id } = await createCategory({ storeId, name: 'Grains' });
      const { id } = await productService.create({ ...form, storeId, shelfLabelId: shelf_label_id });
      // The code stands in the file as SKU and barcode. With both renamed, the import makes a new
      // product instead of meeting the one the file came from.
      const { rows, errors } = parseBulkProductsCsv((await fileOf(id)).replaceAll('fourth', 'fifth'));
      expect(errors).toEqual([]);
      const { id: merchantId, catalogId } = DEMO_BUSINESS;
      const { results } = await publishBulkProducts({ rows, storeId, merchantId, catalogId });
      const read = { ...typed, shelf_label_id, sku: 'fifth', barcode: 'fifth' };
      // Only columns that the file carries can be expected of the new product.
      return [results[0]!.productId!, pick(read, IN_FILES)];
    },
  ],
  store_products: [
    async () => {
      // The key is an object of two columns, as the row belongs to one product in one outlet.
      const [typed, key] = [filled('store_products'), { store_id: storeId, product_id: rice }];
      const place = { storeId, productId: rice, shelfLabelId: typed.shelf_label_id };
      await withDbTransaction((db) => placeOnShelf(db, place));
      return [key, typed];
    },
  ],
  product_uom_stacks: [
    async () => {
      const typed = filled('product_uom_stacks');
      await saveProductUomStack(rice, [{ uom_id: bag }, { ...(typed as object), uom_id: demoUnitId('Crate') }], bag);
      // Two units are saved, but only the crate has the samples. Its id is found by leaving out
      // the bag.
      const [id] = (await getProductUomStack(rice)).flatMap((unit) => (unit.uom_id === bag ? [] : unit.id));
      return [id!, typed];
    },
  ],
  product_price_tiers: [
    async () => {
      const typed = filled('product_price_tiers', { uom_id: bag, channel: 'both' });
      // Made here, so that the key is known without reading the tier back.
      const id = newSyncUuid();
      await saveProductPriceTiers(rice, [{ ...formOf(typed), id }]);
      return [id, typed];
    },
  ],
  product_categories: [
    async () => {
      const typed = filled('product_categories', { is_active: 1 });
      return [(await createCategory({ ...formOf(typed), storeId })).id, typed];
    },
  ],
  global_units: [
    async () => {
      const typed = filled('global_units', { is_active: 1 });
      return [await createUnitOnDevice(formOf(typed)), typed];
    },
  ],
  stores: [
    async () => {
      const fixed = { email: 'adum@mail.test', phone: '+233244000009', store_type_scope: 'mall', target: '["b2b"]' };
      const typed = filled('stores', fixed);
      // The setting takes booleans and a list where the row has 1 or 0 and JSON text. The
      // comparison is made with the row's form, so this also covers the conversion there and back.
      await putSetting(storeId, 'profile', {
        ...typed,
        tax_included: typed.tax_included === 1,
        fulfill_from_warehouse: typed.fulfill_from_warehouse === 1,
        target: JSON.parse(String(typed.target)),
      });
      return [storeId, typed];
    },
  ],
  store_settings: [
    async () => {
      // Most of these columns hold codes or structured text, for which a made-up sample would not
      // do.
      const typed = filled('store_settings', {
        currency_code: 'USD',
        timezone: 'Africa/Lagos',
        bootstrap_interval_minutes: 45,
        tax_configuration: '{"taxes_enabled":true,"tax_included":false,"default_tax_rate":0.12}',
        delivery_pricing_policy: '{"mode":"flat_rate","flat_fee_cents":1234}',
        receipt_template: '{"header":"Adum","footer":"Come again"}',
        payment_methods: '["cash","card"]',
        business_hours: '{"monday":"08:00 - 17:00"}',
      });
      await updateRow('store_settings', storeId, typed);
      // updateRow is handed only the row; this call is what queues the settings for the cloud.
      await enqueueStoreSettingsSync(storeId);
      return [storeId, typed];
    },
  ],
  price_books: [
    async () => {
      const typed = filled('price_books', { valid_from: '2026-01-02', valid_to: '2026-12-31', is_active: 1 });
      const { id } = await createPriceBook(storeId, { ...typed, id: newSyncUuid(), is_active: true });
      return [id, typed];
    },
  ],
  partners: [
    async () => {
      const book = { id: newSyncUuid(), name: 'Hotels', valid_from: null, valid_to: null, is_active: true };
      // The partner refers to a price book by id, so a real one comes first.
      const { id: price_book_id } = await createPriceBook(storeId, book);
      const typed = filled('partners', { kind: 'hotel', price_book_id, is_active: 1 });
      const { id } = await createPartner(storeId, { ...typed, is_active: true }, 'form');
      return [id, typed];
    },
  ],
  departments: [
    async () => {
      const typed = filled('departments', { assigned_dates: '[3,12]' });
      const institution = v.parse(
        WithId,
        await institutionService.create({ name: 'Clinic', slug: '', store_id: storeId }, 'form'),
      );
      const { id } = v.parse(WithId, await institutionService.createDepartment(institution.id, 'Kitchen', 'form'));
      // The edit takes the days as a list, while the row keeps them as the text '[3,12]'.
      const edit = { ...typed, assigned_dates: [3, 12] } as DepartmentEdit;
      await institutionService.saveDepartment(institution.id, id, edit);
      return [id, typed];
    },
  ],
  agent_targets: [
    async () => {
      const typed = filled('agent_targets');
      await saveFieldPlanTargets(storeId, { month: nowIso().slice(0, 7), default: typed, agents: [] });
      // The save is not used for an id, so the row is looked up in the cloud by its outlet and the
      // sample amount of 12. The month is the first seven characters of the time, such as
      // '2026-01'.
      const [{ id }] = await cloud.rows('agent_targets', { store_id: storeId, sales_cents: typed.sales_cents });
      return [id, typed];
    },
  ],
  agent_visits: [
    async () => {
      // A visit belongs to the one who makes it, so it is written on a device of that person. The
      // duty session is started before the visit.
      await newDevice('yaw');
      const rep = { storeId, agentUserId: DEMO_PEOPLE.yaw.id, coords: { latitude: 6.7, longitude: -1.62 } };
      await startDutySession(rep);
      const { id } = await beginVisit({ ...rep, customerId: demoCustomerId('adwoa') });
      const typed = filled('agent_visits', { unproductive_reason: 'other' });
      await endVisit({ ...rep, visitId: id, ...formOf(typed) });
      return [id, typed];
    },
  ],
};

test.each(Object.keys(KINDS) as EnteredTable[])('%s', async (table) => {
  const rows = [];
  // One at a time, since all of them write on the same device.
  for (const write of KINDS[table]) rows.push(await write());
  await sync();
  // The rows go up from the first device and are read on another after a sync of its own, so they
  // must have passed through the cloud. Only typed columns are compared; what else a row holds
  // does not matter.
  await newDevice();
  await sync();
  for (const [key, typed] of rows) expect(await getRow(table, key)).toMatchObject(typed);
});
