/*
 * Drives the asset hub against the test cloud: each test saves, moves or deletes something and
 * then loads the rows again to see what became of it. The device is reset and the same account
 * signed in before each test, so a test that needs somebody else signs in once more itself. The
 * closing form is checked here too, without any request.
 */
import { beforeEach, expect, test } from 'vitest';
import { putOutletAssets } from '#services/cloud/business/outlet-assets.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { signInAs } from '#tests/session.ts';
import { daysFromToday, isCloseAnswerValid } from '../outlet-closure.ts';
import { loadMerchantAssets } from './queries.ts';
import { deleteMerchantAsset, retireMerchantProduct } from './remove.ts';
import { filledFields, saveCatalog, saveSupplier, saveWarehouse } from './save.ts';

useTestDatabase();
const cloud = useTestCloud();
const merchantId = DEMO_BUSINESS.id;

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  await signInAs('abena');
});

/**
 * Loads afresh on each call, so an expectation sees the cloud as the last write left it.
 */
const all = async () => (await loadMerchantAssets(merchantId)).assets;
/**
 * The `!` only quiets the type checker. A name that is gone gives undefined, which the last test
 * relies on.
 */
const named = async (name: string) => (await all()).find((asset) => asset.name === name)!;

test('a source that fails is named, and the others still show', async () => {
  await cloud.addRule({ when: { path: '*/suppliers' }, do: { status: 500 } });
  const { assets, failed } = await loadMerchantAssets(merchantId);
  expect(failed).toEqual(['supplier']);
  // A Set keeps the order in which values first came, so this also pins the order of the types in
  // the list.
  expect([...new Set(assets.map(({ type }) => type))]).toEqual(['product', 'catalog', 'warehouse']);
});

test('an edit clears what was emptied, and leaves alone what a colleague changed meanwhile', async () => {
  const initial = { name: 'Volta Foods', contact_name: 'Yaw', contact_phone: '0244000111' };
  const { id } = await saveSupplier(merchantId, initial, undefined, 'form');
  await saveSupplier(merchantId, { ...initial, contact_name: 'Esi' }, { id, initial }, 'form');
  // Sent with the first `initial`, as from a form opened before the colleague saved. 'Yaw' equals
  // what that form began with and must not undo 'Esi', while the blanked phone differs from it and
  // must be cleared.
  await saveSupplier(merchantId, filledFields({ ...initial, contact_phone: '  ' }), { id, initial }, 'form');
  expect((await named('Volta Foods')).editor).toMatchObject({ contactName: 'Esi', contactPhone: '' });

  // Longitude 0 is a real place, and must not be taken for a missing pin.
  const depot = { name: 'Tema', code: 'TM', latitude: 5.603716, longitude: 0 };
  const warehouse = await saveWarehouse(merchantId, filledFields(depot), undefined, 'form');
  await saveWarehouse(merchantId, filledFields({ ...depot, code: '' }), { id: warehouse.id, initial: depot }, 'form');
  expect(await named('Tema')).toMatchObject({ param1: 'GPS pinned', param2: '5.6037, 0.0000', editor: { code: '' } });

  const trade = { name: 'Trade', code: 'TR', is_default: true };
  const catalog = await saveCatalog(merchantId, trade, undefined, 'form');
  expect((await named('Trade')).status).toBe('Active Main');
  // The code is left out altogether here, and since `initial` had one, that too must clear it.
  await saveCatalog(merchantId, { name: 'Trade', is_default: true }, { id: catalog.id, initial: trade }, 'form');
  expect((await named('Trade')).editor).toMatchObject({ code: '', isDefault: true });
});

// Each case spoils one field of an answer that is otherwise valid. 31 February has the form of a
// date but is no day, and the reason has only seven characters once trimmed.
test.each([
  [{}, true],
  [{ removeBy: daysFromToday(-1) }, false],
  [{ removeBy: '2999-02-31' }, false],
  [{ removeBy: '' }, false],
  [{ reason: ' 1234567 ' }, false],
  [{ typedStoreName: 'Adun' }, false],
])('closing an outlet with %o is offered: %s', (change, isValid) => {
  // The typed name differs from 'Adum' in case and outer spaces, and the unchanged answer must
  // still pass.
  const answer = { typedStoreName: ' ADUM ', reason: 'Lease ended', removeBy: daysFromToday(1), ...change };
  expect(isCloseAnswerValid(answer, 'Adum')).toBe(isValid);
});

test('a catalog is archived only once no outlet sells from it', async () => {
  const { id } = await saveCatalog(merchantId, { name: 'Trade' }, undefined, 'form');
  // Looked up before the outlet is moved, so that it can be put back on this catalog below.
  const main = (await all()).find(({ status }) => status === 'Active Main')!;
  await putOutletAssets(merchantId, DEMO_OUTLETS.tafo.id, { catalog_id: id });
  await expect(deleteMerchantAsset(merchantId, await named('Trade'))).rejects.toThrow('still use this catalog');
  await putOutletAssets(merchantId, DEMO_OUTLETS.tafo.id, { catalog_id: main.entityId });
  await deleteMerchantAsset(merchantId, await named('Trade'));
  // An archived catalog stays in the list as inactive, and is not offered for archiving again.
  expect(await named('Trade')).toMatchObject({ status: 'Inactive', canDelete: false });
});

test('a product is switched off, on again, and deleted; a cashier can do none of it', async () => {
  // Products lead the list, so the first row is one.
  const product = (await all())[0]!;
  const { name } = product;
  await deleteMerchantAsset(merchantId, product);
  expect(await named(name)).toMatchObject({ status: 'Inactive', deleteLabel: 'Activate' });
  // The row is read again, so that it carries the inactive state and the call switches the product
  // on.
  expect(await deleteMerchantAsset(merchantId, await named(name))).toEqual({ message: `Product “${name}” activated.` });

  await signInAs('akosua');
  await expect(deleteMerchantAsset(merchantId, product)).rejects.toMatchObject({ statusCode: 403 });
  await expect(retireMerchantProduct(merchantId, product, name)).rejects.toMatchObject({ statusCode: 403 });

  await signInAs('abena');
  await retireMerchantProduct(merchantId, product, name);
  // Retiring takes the row away, whereas switching off only marked it inactive.
  expect(await named(name)).toBeUndefined();
});
