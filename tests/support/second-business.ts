/*
 * Adds a second business to a test cloud, under ids worked out once when the module loads, so that
 * tests can name its records through the same constant. The business comes first, then its
 * catalog, then each outlet, which refers to both, and last the manager's membership of that
 * outlet.
 */
import { seededUuid } from '#lib/seeded-ids.ts';
import { create } from '../../cloud/core/rows.ts';
import { addMember } from '../../cloud/members/members.ts';
import { createBusiness, createOutlet } from '../../cloud/stores/outlets.ts';
import { DEMO_PEOPLE, type TestCloud } from './cloud.ts';

const idOf = (key: string) => seededUuid(`spices:${key}`);

/**
 * The name is also the key of the id, so renaming an outlet gives it another id.
 */
const outlet = (name: string) => ({ id: idOf(name), name: `Yaw Spices, ${name}` });

export const SPICES = {
  id: idOf('business'),
  name: 'Yaw Spices',
  catalogId: idOf('catalog'),
  outlets: { bantama: outlet('Bantama'), kejetia: outlet('Kejetia') },
};

/** Abena has another business with two outlets, which Kwabena manages as he does the first. */
export function openSecondBusiness({ cloud }: TestCloud): void {
  const merchant_id = SPICES.id;
  const owner_id = DEMO_PEOPLE.abena.id;
  createBusiness(cloud, { id: merchant_id, name: SPICES.name, owner_user_id: owner_id });
  create(cloud, 'catalogs', { id: SPICES.catalogId, merchant_id, name: 'Spices', is_default: true });
  // The place in `outlets` ends the store code: Bantama gets 233-200-GH and Kejetia 233-201-GH.
  for (const [index, { id, name }] of Object.values(SPICES.outlets).entries()) {
    const place = { merchant_id, catalog_id: SPICES.catalogId, currency_code: 'NGN', store_type_scope: 'standalone' };
    createOutlet(cloud, { ...place, id, name, owner_id, store_code: `233-20${index}-GH`, target: ['b2c', 'b2b'] });
    addMember(cloud, { store_id: id, user_id: DEMO_PEOPLE.kwabena.id, role: 'manager' });
  }
}
