// A colleague's change reaches this device while a form is open here that shows the record as it was.
import { expect, test } from 'vitest';
import { getRow } from '#db/rows.ts';
import type { TableName } from '#db/schema/index.ts';
import { createCategory, updateCategory } from '#services/catalog/category-service.ts';
import { loadProductDetails } from '#services/catalog/products/product-details.ts';
import { checkPriceEdit, saveProductEdits, storedPriceInputs } from '#services/catalog/products/product-edits.ts';
import { updateProduct } from '#services/catalog/products/update-product.ts';
import { requireCustomer } from '#services/customers/customer-list.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { saveDeliveryFee, setDeliverySettlement } from '#services/sales/fulfillment/delivery/delivery-edits.ts';
import { paymentService } from '#services/sales/payments/payment-service.ts';
import { getProductPriceTiers, saveProductPriceTiers } from '#services/warehouse/price-tiers.ts';
import { loadUnitsDraft, saveUnitsDraft } from '#services/warehouse/unit-setup.ts';
import { getProductUomStack, saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { demoProductId, demoUnitId } from '#tests/cloud.ts';
import { loosePayment } from '#tests/loose-payment.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';

/**
 * `layAside` puts the device in use away and answers a function that takes it up again. That lets
 * one test play the form's device and the colleague's in turn.
 */
const { cloud, storeId, sync, newDevice, layAside } = useSyncedDevice();
const [rice, bag, bale] = [demoProductId('NP-101'), demoUnitId('Bag'), demoUnitId('Bale')];

/**
 * Fixed beforehand, because the payment is made under this id and the fee is later saved to it by
 * the same id.
 */
const saleId = 'a1b2c3d4-0000-4000-8000-000000000001';

interface Form {
  name: string;
  table: TableName;
  /** Makes the record, or finds one, and answers its key. */
  prepare(): Promise<string>;
  /** What a colleague changes: the first field is not touched in the form, the second is typed over there. */
  theirs: Record<string, unknown>;
  change(id: string): Promise<unknown>;
  mine: Record<string, unknown>;
  /** Answers what saves the form, as it was typed before the colleague's change came. */
  open(id: string): Promise<() => Promise<unknown>>;
}

/** Types into the bale's row, and answers what saves that. */
async function openUnits(changes: object): Promise<() => Promise<unknown>> {
  // The stack is read when the form opens and kept beside the typed copy. The typed bale row still
  // carries the old `display_name`, so without the opened stack a save could not tell an untouched
  // field from one typed back.
  const stack = await getProductUomStack(rice);
  const typed = stack.map((row) => (row.uom_id === bale ? { ...row, ...changes } : row));
  // Saving waits in a closure, so that the colleague's change can arrive between the reading above
  // and the write.
  return () => saveProductUomStack(rice, typed, bag, { stack, baseUomId: bag });
}
/**
 * Opens and saves in one go, so the stack it compares with is fresh. This is the colleague's side
 * of both unit forms.
 */
const changeBale = async (changes: object) => (await openUnits(changes))();

/**
 * Answers the id of the stack row, which is what `getRow` looks up, and not the id of the unit.
 */
const baleRow = async () => (await getProductUomStack(rice)).find(({ uom_id }) => uom_id === bale)?.id ?? '';
const tier = { uomId: bag, minQuantity: 10, maxQuantity: null, unitPriceCents: 3000, channel: 'both' } as const;

const FORMS: Form[] = [
  {
    name: 'the prices of a product',
    table: 'products',
    prepare: async () => rice,
    theirs: { cost_cents: 1100, price_cents: 4900 },
    // The form leaves the cost alone, so 1100 must survive. The price of 4900 is what the form's
    // 5100 types over.
    change: (id) => updateProduct({ id, costCents: 1100, priceCents: 4900 }),
    mine: { price_cents: 5100 },
    async open(id) {
      const details = (await loadProductDetails(id, storeId))!;
      // Every input but the price goes in as stored when the form opened, so the old cost travels
      // along with the edit. The same `details` are handed to the save as the state to compare
      // with.
      const edit = checkPriceEdit(details, { ...storedPriceInputs(details), priceCents: 5100 });
      return () => saveProductEdits(details.product, [edit], details);
    },
  },
  {
    name: 'the units of a product',
    table: 'product_uom_stacks',
    prepare: baleRow,
    theirs: { display_name: 'Big bale', sell_price_cents: 40_000 },
    change: () => changeBale({ display_name: 'Big bale', sell_price_cents: 40_000 }),
    mine: { sell_price_cents: 41_000 },
    open: () => openUnits({ sell_price_cents: 41_000 }),
  },
  {
    name: 'the units on the product page',
    table: 'product_uom_stacks',
    prepare: baleRow,
    theirs: { conversion_factor: 12, sell_price_cents: 40_000 },
    // A changed factor rather than a changed name: here the units draft must not put the old
    // conversion back when it is saved.
    change: () => changeBale({ conversion_factor: 12, sell_price_cents: 40_000 }),
    mine: { sell_price_cents: 41_000 },
    async open() {
      const draft = await loadUnitsDraft(rice, async () => []);
      // The draft holds the price as text in whole currency, the table in cents: '410.00' becomes
      // the 41,000 that `mine` expects.
      const packs = draft.packs.map((pack) => (pack.id === bale ? { ...pack, sellPrice: '410.00' } : pack));
      return () => saveUnitsDraft(rice, { ...draft, packs }, draft);
    },
  },
  {
    name: 'volume prices',
    table: 'product_price_tiers',
    async prepare() {
      await saveProductPriceTiers(rice, [tier]);
      // Read back after saving, since the test follows the tier by the id of its stored row.
      return (await getProductPriceTiers(rice))[0]?.id ?? '';
    },
    theirs: { min_quantity: 20, unit_price_cents: 2900 },
    async change() {
      // Spreading the stored tier keeps its id, so the colleague edits the same row that the form
      // has open.
      const [stored] = await getProductPriceTiers(rice);
      await saveProductPriceTiers(rice, [{ ...stored!, minQuantity: 20, unitPriceCents: 2900 }]);
    },
    mine: { unit_price_cents: 2800 },
    async open() {
      const opened = await getProductPriceTiers(rice);
      // The typed tier still says a minimum of 10, while the colleague has made it 20. The row
      // must end with 20 and 2800, one value from either side.
      const typed = opened.map((each) => ({ ...each, unitPriceCents: 2800 }));
      return () => saveProductPriceTiers(rice, typed, opened);
    },
  },
  {
    name: 'a customer',
    table: 'customers',
    prepare: async () => (await createCustomer({ store_id: storeId, name: 'Ama' })).id,
    theirs: { notes: 'Pays on Fridays', town: 'Ejisu' },
    change: (id) => updateCustomer(id, { notes: 'Pays on Fridays', town: 'Ejisu' }),
    mine: { town: 'Tafo' },
    async open(id) {
      const opened = await requireCustomer(id);
      // Passes just the typed field, and the opened customer as the state that the user saw when
      // typing it.
      return () => updateCustomer(id, { town: 'Tafo' }, opened);
    },
  },
  {
    name: 'a shelf label',
    table: 'product_categories',
    prepare: async () => (await createCategory({ storeId, name: 'Grains' })).id,
    theirs: { description: 'By the door', name: 'Rice' },
    change: (id) => updateCategory({ id, description: 'By the door', name: 'Rice' }),
    mine: { name: 'Rice and grains' },
    // The opened values are written out by hand. They must match what `prepare` made: the name
    // 'Grains' and no description.
    open: async (id) => () => updateCategory({ id, name: 'Rice and grains' }, { name: 'Grains', description: null }),
  },
  {
    name: 'a delivery fee',
    table: 'sales',
    async prepare() {
      // Two at 3200 make 6400, with no tax, so line, totals and payment agree.
      const line = { product_id: rice, quantity: 2, unit_price_cents: 3200, subtotal_cents: 6400 };
      const amounts = { subtotal_cents: 6400, tax_cents: 0, total_cents: 6400 };
      const metadata = { store_id: storeId, fulfillmentMode: 'deliver_later', ...amounts, cartItems: [line] };
      await paymentService.processPayment(
        loosePayment({ saleId, method: 'cod', amount: 6400, currency: 'GHS', metadata }),
      );
      // Gives the sale a first fee, which the form below names as the one it showed.
      await saveDeliveryFee(saleId, 1500);
      return saleId;
    },
    theirs: { delivery_settlement: 'courier_direct', shipping_cents: 2500 },
    async change(id) {
      await saveDeliveryFee(id, 2500);
      await setDeliverySettlement(id, 'courier_direct');
    },
    mine: { shipping_cents: 3000 },
    // By the time this runs the row holds 2500. Passing 1500 as the fee that was shown is what
    // reveals that somebody changed it meanwhile.
    open: async (id) => () => saveDeliveryFee(id, 3000, 1500),
  },
];

test.each(FORMS)(
  '$name: what a colleague changes meanwhile stays, and they are told of what is typed over',
  async (form) => {
    const { table, prepare, change, theirs, open, mine } = form;
    const id = await prepare();
    // Sends the prepared record up before the second device exists, so that the colleague has it
    // to change.
    await sync();
    // The form must open before the colleague's change is pulled, or it would show the new values
    // and there would be nothing to type over.
    const save = await open(id);
    const takeUpForm = layAside();
    await newDevice('kwabena');
    await change(id);
    await sync();
    const takeUpColleague = layAside();
    await takeUpForm();
    await sync();
    // The change has reached the form's device by now, so the save that follows really works from
    // an outdated form.
    expect(await getRow(table, id)).toMatchObject(theirs);
    await save();
    await sync();
    // Fields merge one by one. For the customer, the colleague's note 'Pays on Fridays' stays
    // while the town goes from 'Ejisu' to 'Tafo'.
    expect(await getRow(table, id)).toMatchObject({ ...theirs, ...mine });
    // The colleague's own device must come to the same record, not cling to what was typed there.
    await takeUpColleague();
    await sync();
    expect(await getRow(table, id)).toMatchObject({ ...theirs, ...mine });
    // Exactly one message is expected, although the colleague changed two fields, since just one
    // of them was typed over.
    const told = await cloud.rows('messages', { type: 'overruled_change' });
    expect(told.map(({ body }) => body)).toEqual([expect.stringContaining('after that')]);
  },
);
