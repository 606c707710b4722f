// Two people change one record without a network. Whoever comes back first, both changes stand on both devices.
import { expect, test } from 'vitest';
import { getRow, updateRow } from '#db/rows.ts';
import { PHONE_COLUMNS } from '#db/schema/customer-phones.ts';
import type { ColumnSpec } from '#db/schema/declare.ts';
import { enteredColumns, type TableName, tableOf } from '#db/schema/index.ts';
import { withDbTransaction } from '#db/transaction.ts';
import { createCategory, getCategories, updateCategory } from '#services/catalog/category-service.ts';
import { listLocalSellableProducts } from '#services/catalog/product-list.ts';
import { placeOnShelf } from '#services/catalog/products/shelf-place.ts';
import { updateProduct } from '#services/catalog/products/update-product.ts';
import { createCustomer, updateCustomer } from '#services/customers/customer-records.ts';
import { enqueueStoreSettingsSync } from '#services/outbox/offered.ts';
import { getProductPriceTiers, saveProductPriceTiers } from '#services/warehouse/price-tiers.ts';
import { getProductUomStack, saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { demoProductId, demoUnitId } from '#tests/cloud.ts';
import { useSyncedDevice } from '#tests/synced-device.ts';

const { db, storeId, sync, newDevice, layAside, setOnline } = useSyncedDevice();
const [rice, bag, bale] = [demoProductId('NP-101'), demoUnitId('Bag'), demoUnitId('Bale')];

/**
 * Keys are column names as the database has them. Each `edit` turns them into whatever form its
 * service takes.
 */
type Changes = Record<string, string | number | null>;

interface Kind {
  table: TableName;
  /** Makes the record, or finds one, and answers its key. */
  prepare(): Promise<string>;
  /** Changes it as its screen does. */
  edit(id: string, changes: Changes): Promise<unknown>;
  /** Columns that take no value at will, or only together; null leaves a column out. */
  special?: Record<string, ((round: number) => Changes) | null>;
}

/**
 * The value follows from the round, so a value left from the round before is noticed. Round 1
 * gives 101 for a number and 1 for a flag, round 2 gives 102 and 0.
 */
function sampleOf(column: string, { kind }: ColumnSpec, round: number): string | number {
  if (kind === 'text') return `${column} ${round}`;
  if (kind === 'json') return `{"round":${round}}`;
  return kind === 'flag' ? round % 2 : 100 + round;
}

/**
 * For columns that accept only certain values. With two choices the index is round % 2, so round 1
 * takes the second choice, round 2 the first, and neighbouring rounds always differ.
 */
const among =
  (column: string, ...choices: string[]) =>
  (round: number): Changes => ({ [column]: choices[round % choices.length] ?? null });

/**
 * Turns `min_quantity` into `minQuantity`. The loose return type lets one helper feed services
 * with different argument types.
 */
const camelCase = (columns: Changes): any =>
  Object.fromEntries(
    Object.entries(columns).map(([name, value]) => [name.replace(/_(.)/g, (_, letter) => letter.toUpperCase()), value]),
  );

const KINDS: Kind[] = [
  {
    table: 'products',
    prepare: async () => rice,
    // Two columns go by another name in the service, and the specs go in parsed. Both are spread
    // in only when present, because an edit of one field must not mention the others.
    edit: (id, { taxonomy_leaf_id, spec_values, ...columns }) =>
      updateProduct({
        ...camelCase(columns),
        ...(taxonomy_leaf_id !== undefined && { subcategoryId: taxonomy_leaf_id }),
        ...(spec_values !== undefined && { specValues: JSON.parse(String(spec_values)) }),
        id,
      }),
    special: {
      is_active: null,
      base_uom_id: among('base_uom_id', bag, bale),
      expires_on: (round) => ({ expires_on: `2027-01-${10 + round}` }),
      expiry_kind: among('expiry_kind', 'best_before', 'use_by'),
      discount_percentage: null,
      // The fixed price and the percentage travel together: round 1 sets 51 cents and clears the
      // percentage. That is why the percentage has no turn of its own in the list.
      discount_price_cents: (round) => ({ discount_price_cents: 50 + round, discount_percentage: null }),
      // Starts fall in February and ends in March, so the start stays before the end even when the
      // two come from different people.
      discount_start_date: (round) => ({ discount_start_date: `2027-02-${10 + round}T00:00:00.000Z` }),
      discount_end_date: (round) => ({ discount_end_date: `2027-03-${10 + round}T00:00:00.000Z` }),
    },
  },
  {
    table: 'product_uom_stacks',
    // The bale's row is picked rather than the bag's. An empty key would mean that the product has
    // no such row.
    prepare: async () => (await getProductUomStack(rice)).find(({ uom_id }) => uom_id === bale)?.id ?? '',
    // The service saves the whole stack, so the current rows are read again for each edit and only
    // the one with this key is replaced. A list kept from earlier would write old values back over
    // the other rows.
    async edit(id, changes) {
      const stack = await getProductUomStack(rice);
      const edited = stack.map((row) => (row.id === id ? { ...row, ...(changes as object) } : row));
      await saveProductUomStack(rice, edited, bag);
    },
  },
  {
    table: 'product_price_tiers',
    // The tier is given without a key, so it is read back after saving to learn the one it got.
    async prepare() {
      const tier = { uomId: bag, minQuantity: 10, maxQuantity: null, unitPriceCents: 3000, channel: 'both' } as const;
      await saveProductPriceTiers(rice, [tier]);
      return (await getProductPriceTiers(rice))[0]?.id ?? '';
    },
    // As with the units, all tiers are read and saved together, and only the matching one takes
    // the change.
    async edit(id, changes) {
      const tiers = await getProductPriceTiers(rice);
      await saveProductPriceTiers(
        rice,
        tiers.map((tier) => (tier.id === id ? { ...tier, ...camelCase(changes) } : tier)),
      );
    },
    special: { uom_id: among('uom_id', bag, bale), channel: among('channel', 'b2b', 'b2c') },
  },
  {
    table: 'product_categories',
    prepare: async () => (await createCategory({ storeId, name: 'Grains' })).id,
    // The flag arrives as 0 or 1, but the service takes a boolean. It is added only when the
    // change names it.
    edit: (id, { is_active, ...changes }) =>
      updateCategory({ ...camelCase(changes), ...(is_active !== undefined && { isActive: is_active === 1 }), id }),
  },
  {
    table: 'customers',
    prepare: async () => (await createCustomer({ store_id: storeId, name: 'Ama' })).id,
    edit: (id, changes) => updateCustomer(id, changes as object),
    special: {
      party_type: null,
      institution_id: null,
      longitude: null,
      ...Object.fromEntries(
        PHONE_COLUMNS.map((column, place) => [
          column,
          (round) => ({ [column]: `+23324400${10 + place}${10 + round}` }),
        ]),
      ),
      // The two coordinates change as a pair, 6.01 and 1.01 in round 1, so longitude is not dealt
      // out as a field of its own.
      latitude: (round) => ({ latitude: 6 + round / 100, longitude: 1 + round / 100 }),
    },
  },
  {
    table: 'store_settings',
    prepare: async () => storeId,
    async edit(id, changes) {
      // Read before the update, because the queue entry is made from the earlier row as well, and
      // the update overwrites it.
      const before = await getRow('store_settings', id);
      await updateRow('store_settings', id, changes as object);
      await enqueueStoreSettingsSync(id, undefined, before);
    },
    // The others are not for a manager to set.
    special: {
      receipt_template: (round) => ({ receipt_template: `{"footer":"Come again ${round}"}` }),
      // The round is the last digit of the closing hour, so round 1 closes at 11:00. This holds
      // for rounds of one digit.
      business_hours: (round) => ({ business_hours: `{"monday":"08:00 - 1${round}:00"}` }),
      tax_configuration: null,
      payment_methods: null,
      delivery_pricing_policy: null,
      max_product_discount_percent: null,
      block_partner_minimum_order: null,
      block_business_credit_limit: null,
      timezone: null,
    },
  },
];

/** Tills charge by the unit, so the base unit's price must be the product's. */
const CHARGED_OTHERWISE = `SELECT p.name, p.price_cents, s.sell_price_cents FROM products p
  JOIN product_uom_stacks s ON s.product_id = p.id AND s.uom_id = p.base_uom_id AND s.deleted_at IS NULL
  WHERE s.sell_price_cents IS NOT p.price_cents`;

/** Ways to deal the fields to two people, so that each pair of fields is once in different hands. */
function dealings<T>(fields: T[]): [T[], T[]][] {
  // One deal for each binary digit of a field's position: five fields give the digits 1, 2 and 4.
  // Two different positions differ in at least one digit, so positions 1 and 3, which share the
  // digit 1, are parted by the digit 2. A single field would give no deal at all.
  const bits = Array.from({ length: Math.ceil(Math.log2(fields.length)) }, (_, bit) => 2 ** bit);
  // Each deal hands out all fields, without overlap. Position 0 has no digit set, so it is always
  // in the second hand.
  return bits.map((bit) => [fields.filter((_, i) => i & bit), fields.filter((_, i) => !(i & bit))]);
}

/**
 * Each kind runs twice. `first` only completes the test's title, while `order` says which device
 * syncs first after both have changed the record.
 */
const CASES = KINDS.flatMap((kind) => [
  { ...kind, first: 'one', order: [0, 1] },
  { ...kind, first: 'other', order: [1, 0] },
]);

// The first device is laid aside before any label exists. The second then makes its labels offline
// and is laid aside with them unsent, so both create the name without knowing of each other.
test('two tills that add one shelf label without a network get one, with the goods of both', async () => {
  const add = async (name: string, product: string) => {
    const { id: shelfLabelId } = await createCategory({ storeId, name });
    await withDbTransaction((db) => placeOnShelf(db, { storeId, productId: product, shelfLabelId }));
    return shelfLabelId;
  };
  const [milk, oil, soap] = ['NP-102', 'NP-103', 'NP-104'].map(demoProductId) as [string, string, string];
  const takeUpFirst = layAside();
  await newDevice();
  setOnline(false);
  // Small letters and a trailing space: the name must still count as the same label as the other
  // device's.
  const lost = await add('festive ', milk);
  // Its name was taken for a moment only.
  await updateCategory({ id: await add('Festive', soap), name: 'Washing' });
  const takeUpSecond = layAside();
  await takeUpFirst();
  // This label reaches the cloud first, so its key is the one that both devices must end with.
  const kept = await add('Festive', rice);
  await sync();
  const takeUpFirstAgain = layAside();
  // The second device comes back with its own label unsent. Its sync has to give that label up and
  // move the milk to the one that stands.
  await takeUpSecond();
  await sync();
  // A form that was open meanwhile still names the label that went.
  await withDbTransaction((db) => placeOnShelf(db, { storeId, productId: oil, shelfLabelId: lost }));
  await sync();
  // The first turn checks the device in hand, so it takes nothing up. The second turn checks the
  // other device after it has synced too.
  for (const takeUp of [async () => {}, takeUpFirstAgain]) {
    await takeUp();
    await sync();
    const labels = await getCategories(storeId);
    expect(labels.filter(({ name }) => /festive/i.test(name))).toMatchObject([{ id: kept, name: 'Festive' }]);
    const sold = await listLocalSellableProducts(storeId, [rice, milk, oil, soap]);
    // Both sides are sorted, so only the pairing of goods and label counts. The oil was placed
    // under the label that went and must still show the one that stayed, while the soap keeps its
    // renamed label.
    expect(sold.map(({ id, shelf_label_name }) => [id, shelf_label_name]).sort()).toEqual(
      [...[rice, milk, oil].map((id) => [id, 'Festive']), [soap, 'Washing']].sort(),
    );
  }
});

test.each(CASES)('$table, with the $first back first', async (kind) => {
  const { table, prepare, edit, special = {}, order } = kind;
  const { columns } = tableOf(table);
  // Each field becomes a function from round to changes. Columns marked null drop out, those with
  // a rule of their own use it, and the rest get a sample by their type. The cast only settles the
  // column type for the compiler.
  const fields = enteredColumns(table as 'products')
    .filter((name) => special[name] !== null)
    .map((name) => special[name] ?? ((round: number) => ({ [name]: sampleOf(name, columns[name]!.spec, round) })));

  // The record is synced before the second device is made, so both start from the same row.
  const id = await prepare();
  await sync();
  const resume = [layAside()];
  await newDevice('kwabena');
  resume.push(layAside());
  // Takes one device up, works on it and lays it aside again. The stored function is replaced each
  // time, so that the next turn continues from what this one left.
  async function at(device: number, work: () => Promise<void>): Promise<void> {
    await resume[device]!();
    await work();
    resume[device] = layAside();
  }

  // Rounds count from 1 and each uses a new deal, on top of the state that the rounds before left
  // on both devices.
  for (const [index, hands] of dealings(fields).entries()) {
    // Every field changes in every round, on one device or the other, so no two changes compete
    // for the same column.
    const changes = hands.map((hand) => hand.map((field) => field(index + 1)));
    for (const device of [0, 1]) {
      await at(device, async () => {
        setOnline(false);
        // Each field is saved by itself, as an edit that knows nothing of the next. Both devices
        // finish offline before either one syncs.
        for (const change of changes[device]!) await edit(id, change);
      });
    }
    // Whoever syncs first cannot yet have the other's changes, which is why each device syncs once
    // more before it is checked.
    for (const device of order) await at(device, sync);
    for (const device of [0, 1]) {
      await at(device, async () => {
        await sync();
        // The changes of both hands are merged into one expected row. Columns that nobody touched
        // are not compared.
        expect(await getRow(table, id)).toMatchObject(Object.assign({}, ...changes.flat()));
        // An empty result means that no base unit has a price other than its product's. This runs
        // for every table, since edits of products and of unit stacks can each part the two.
        expect(await db.all(CHARGED_OTHERWISE)).toEqual([]);
      });
    }
  }
});
