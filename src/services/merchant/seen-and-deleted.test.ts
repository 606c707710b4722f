// Whoever deletes a record knows what its list shows. Only who has changed it since then has lost something.
import { beforeEach, expect, test } from 'vitest';
import type { JsonRecord } from '#lib/values.ts';
import { deletePartner, listPartners } from '#services/partners/partners-api.ts';
import { deletePriceBook, listPriceBooks } from '#services/partners/price-books-api.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoProductId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { signInAs } from '#tests/session.ts';
import { loadMerchantAssets } from './assets/queries.ts';
import { deleteMerchantAsset, retireMerchantProduct } from './assets/remove.ts';
import { institutionService } from './institutions.ts';

useTestDatabase();
const cloud = useTestCloud();
const merchantId = DEMO_BUSINESS.id;
const storeId = DEMO_OUTLETS.adum.id;
const [STORE, BUSINESS] = [`/stores/${storeId}`, `/merchants/${merchantId}`];

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  await signInAs('abena');
});

/** Null where the record is one of the demo's. */
type Made = [list: string, record: JsonRecord] | null;

/**
 * The cast hides the undefined of a failed search, so a record missing from its list shows up only
 * where it is used.
 */
const byId = <Row extends { id: string }>(rows: Row[], id: string) => rows.find((row) => row.id === id) as Row;

/**
 * Assets carry their id as entityId. It is copied to id for the search, and the rest of the asset
 * stays, since the removal is given the whole object.
 */
const asset = async (id: string) =>
  byId(
    (await loadMerchantAssets(merchantId)).assets.map((each) => ({ ...each, id: each.entityId })),
    id,
  );

// Each row holds a title, how to create the record, the edit, `open`, and a path suffix for the
// edit. `open` reads the list and returns the deletion still to be run, which leaves room for a
// change between the two.
test.each<[string, Made, JsonRecord, (id: string) => Promise<() => Promise<unknown>>, string?]>([
  [
    'a partner',
    [`${STORE}/partners`, { name: 'Hotels', kind: 'hotel' }],
    { name: 'Inns', notes: 'Gate 4', notices: '', minimum_order_cents: 5000 },
    async (id) => {
      const partner = byId(await listPartners(storeId), id);
      return () => deletePartner(storeId, id, partner);
    },
  ],
  [
    'a price book',
    [`${STORE}/price-books`, { name: 'Term' }],
    { name: 'Spring', valid_to: '2099-05-01', is_active: false },
    async (id) => {
      const book = byId(await listPriceBooks(storeId), id);
      return () => deletePriceBook(storeId, id, book);
    },
  ],
  [
    'a supplier',
    [`${BUSINESS}/suppliers`, { name: 'Volta Foods' }],
    { contact_name: 'Yaw', address: 'Adum', is_active: false },
    async (id) => {
      const supplier = await asset(id);
      return () => deleteMerchantAsset(merchantId, supplier);
    },
  ],
  [
    'an institution',
    ['/institutions', { name: 'KNUST' }],
    { minimum_order_cents: 5000 },
    async (id) => {
      const institution = byId(await institutionService.list(storeId), id);
      return () => institutionService.remove(id, institution);
    },
    '/minimum-order',
  ],
  [
    'a product',
    null,
    { price_cents: 2990 },
    async (id) => {
      const product = await asset(id);
      return () => retireMerchantProduct(merchantId, product, product.name);
    },
  ],
])('%s', async (_, made, edit, open, at = '') => {
  // The manager makes the changes and the owner the records. The deletion itself runs through the
  // app's own session, signed in before each test.
  const [manager, owner] = [await cloud.signIn('kwabena'), await cloud.signIn('abena')];
  const told: number[] = [];
  // The first round changes the record before the list is read, the second after it. Each has its
  // own product, since the first round retires the one it used.
  for (const [isSeen, product] of [
    [true, 'NP-101'],
    [false, 'NP-102'],
  ] as const) {
    const answer = made && (await owner.succeed('POST', ...made));
    // Some replies wrap the new record in data and others are the record itself.
    const id: string = made ? (answer.data ?? answer).id : demoProductId(product);
    const change = () =>
      made
        ? manager.succeed('PATCH', `${made[0]}/${id}${at}`, edit)
        : manager.succeed('PUT', `/products/${id}`, { ...edit, sku: `new-${product}` });
    if (isSeen) await change();
    // What is read here is what the deleter has seen; moving this line would make both rounds
    // alike.
    const remove = await open(id);
    if (!isSeen) await change();
    await remove();
    // This counts the messages so far, not those of one round: 0 after the seen change, then 1
    // once the unseen one is overruled.
    told.push((await cloud.rows('messages', { type: 'overruled_change' })).length);
  }
  expect(told).toEqual([0, 1]);
});
