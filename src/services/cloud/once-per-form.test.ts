/*
 * Checks, against a test cloud and database, that a form which sends its own id creates one record
 * however often it is sent. The first test guards the other side of this: an id that belongs to
 * somebody else's record must not open it for changes. The second loses the answer to a first
 * press, then presses again with corrected names, for each kind of record in its table.
 */
import { beforeEach, expect, test } from 'vitest';
import { createGlobalUnit } from '#services/catalog/global-units.ts';
import { createBusinessMedia } from '#services/catalog/media-library.ts';
import { createMerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { createMerchantShelfLabel } from '#services/cloud/business/listings.ts';
import { createFieldStock } from '#services/field/van/field-stock-api.ts';
import { institutionService } from '#services/merchant/institutions.ts';
import { createRolePack, rolePackService } from '#services/merchant/role-packs.ts';
import { messageService } from '#services/messaging/message-service.ts';
import { createPartnerInvite } from '#services/partners/invitations.ts';
import { createWarehouse } from '#services/warehouse/warehouses.ts';
import { DEMO_BUSINESS, DEMO_OUTLETS, demoId, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { signInAs } from '#tests/session.ts';

useTestDatabase();
const cloud = useTestCloud();
const [merchantId, storeId] = [DEMO_BUSINESS.id, DEMO_OUTLETS.adum.id];
/**
 * Stands for the id that an open form keeps over all its presses. Most services take it as their
 * last argument, while global units and media take it as the `id` of the record.
 */
const FORM = 'form';

beforeEach(async () => {
  resetDevice(cloud.apiUrl);
  await signInAs('abena');
});

/**
 * A pack needs the id of a role, which is looked up by its key first. That lookup is no part of
 * the create call whose answer gets lost.
 */
async function createPack(name: string) {
  const [role] = (await rolePackService.listRoles(merchantId)).filter(({ role_key }) => role_key === 'stock_counter');
  return createRolePack(merchantId, { name, description: '', roleIds: [role!.id] }, FORM);
}

const picture = {
  image_path: '/a.jpg',
  imagekit_file_id: 'a',
  image_url: 'https://a.example/a.jpg',
  thumbnail_url: null,
};
const announcement = {
  storeId,
  type: 'announcement' as const,
  body: 'We close early.',
  priority: 'normal' as const,
  recipientMemberIds: [],
};
const link = { partner_id: demoId('partners', 'hospitality'), expires_in_days: 1, max_uses: null };

test("nobody changes a colleague's record by sending its id with a new one", async () => {
  const create = (id: string, name: string) => createGlobalUnit({ id, name });
  // The id of a unit that was there before the test.
  const known = (await cloud.rows('global_units'))[0]!.id;
  await expect(create(known, 'Mine')).rejects.toThrow('not found');
  await create(FORM, 'Bowl');
  // Another user now sends the very id that the first one has just used. The refusal reads the
  // same as for the known unit, and the name below must still be "Bowl".
  await signInAs('kwabena');
  await expect(create(FORM, 'Mine')).rejects.toThrow('not found');
  expect(await cloud.row('global_units', FORM)).toMatchObject({ name: 'Bowl' });
});

// Each row gives the table to count in, the path whose answer is lost, and a press of the form
// with a given name.
test.each<[Parameters<typeof cloud.row>[0], string, (name: string) => Promise<unknown>]>([
  ['inventory_locations', '/warehouses', (name) => createWarehouse({ name, merchant_id: merchantId }, FORM)],
  ['inventory_locations', '*/field-stock', (name) => createFieldStock(storeId, { name }, FORM)],
  ['catalogs', '*/catalogs', (name) => createMerchantCatalog(merchantId, { name }, FORM)],
  [
    'product_categories',
    '*/shelf-labels',
    (name) => createMerchantShelfLabel(merchantId, { name, store_id: storeId }, FORM),
  ],
  ['institutions', '/institutions', (name) => institutionService.create({ name, slug: name, store_id: storeId }, FORM)],
  [
    'departments',
    '*/departments',
    (name) => institutionService.createDepartment(demoId('institutions', 'ashtown-clinic'), name, FORM),
  ],
  ['role_packs', '*/role-packs', createPack],
  [
    'partner_invites',
    '*/partner-invites',
    (label) => createPartnerInvite(storeId, { ...link, label, requires_approval: true }, FORM),
  ],
  ['messages', '/messages', (subject) => messageService.createMessage({ ...announcement, subject }, FORM)],
  ['global_units', '/global-units', (name) => createGlobalUnit({ id: FORM, name })],
  [
    'business_media_assets',
    '*/media',
    (name) => createBusinessMedia(merchantId, { ...picture, id: FORM, name, slug: name }),
  ],
])('%s: what is corrected after a lost answer changes the first record (%s)', async (table, path, press) => {
  // The table may hold rows already. Only what comes after them is looked at below, which relies
  // on new rows being listed last.
  const before = await cloud.rows(table);
  // The cloud does the work and its answer is dropped, so the caller sees a failure though the
  // record exists.
  await cloud.addRule({ when: { method: 'POST', path }, do: { drop: 'after' } });
  await expect(press('Tema')).rejects.toThrow();
  // The last name equals the first on purpose. A cloud that merely replayed its answer to an
  // identical request would pass with "Temma" and then leave it standing when "Tema" is sent
  // again.
  for (const name of ['Temma', 'Tema']) {
    await press(name);
    const added = (await cloud.rows(table)).slice(before.length);
    // The typed text lands in `name`, `label` or `subject`, depending on the table. The list must
    // have exactly one entry, so a second record fails here as surely as an old name does.
    expect(added.map((row) => row.name ?? row.label ?? row.subject)).toEqual([name]);
  }
});
