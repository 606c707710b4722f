// The back office makes and archives catalogs, and adds shelf labels.

import { namesakeOf } from '#lib/trade/goods/shelf-labels.ts';
import { isFlagOn, type JsonRecord } from '#lib/values.ts';
import { type Call, described, oncePerForm } from '../core/call.ts';
import { pick, pickTyped, requireText } from '../core/input.ts';
import { conflict, found } from '../core/refusal.ts';
import { create, save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { businessOutletActorOf } from '../members/access.ts';
import { inBusiness } from '../members/entries.ts';
import { catalogRecord } from './business-catalog-routes.ts';
import { libraryCalls } from './calls.ts';

/** A new outlet sells from the default catalog unless told otherwise, so there is always one that is in use. */
function assertKeepsDefault(body: JsonRecord, catalog: Row<'catalogs'>): void {
  // The catalog is judged as it would be once saved, so a flag that is not sent counts with its
  // stored value. Archiving the default with only is_active in the body is caught that way.
  const next = { ...catalog, ...pickTyped(body, ['is_default', 'is_active']) };
  // The default can't simply be switched off; it moves when another catalog takes it over.
  if (catalog.is_default && !isFlagOn(next.is_default)) throw conflict('Make another catalog the default first.');
  if (isFlagOn(next.is_default) && !isFlagOn(next.is_active)) {
    throw conflict(
      catalog.is_default ? 'Make another catalog the default first.' : 'An archived catalog can’t be the default.',
    );
  }
}

/**
 * Making and changing a catalog both end here. The check comes before any write, so a refusal
 * leaves the former default as it was.
 */
function saveCatalog({ cloud, body }: Call, catalog: Row<'catalogs'>) {
  const { id, merchant_id } = catalog;
  assertKeepsDefault(body, catalog);
  if (isFlagOn(body.is_default)) {
    // The former default is cleared before the new one is set, so that two never remain. This
    // catalog may be among those cleared; the save below then sets its flag again, as is_default
    // is in the body.
    for (const former of cloud.db.where('catalogs', { merchant_id, is_default: 1 })) {
      save(cloud, 'catalogs', { id: former.id, is_default: false });
    }
  }
  const changes = pickTyped(body, ['name', 'code', 'is_default', 'is_active']);
  return catalogRecord(cloud, save(cloud, 'catalogs', { ...changes, id }));
}

export const libraryRoutes = described(libraryCalls, {
  'POST /merchants/:merchantId/catalogs': inBusiness('products:update', (call) => {
    const { cloud, body, actor } = call;
    const { merchant_id } = actor.store;
    const name = requireText(body, 'name', 1, 255);
    return oncePerForm(call, 'catalogs', { merchant_id }, (id, first) => {
      // The first catalog of a business becomes its default without being asked. Archived ones
      // count as existing here.
      const is_default = !cloud.db.find('catalogs', { merchant_id });
      // A form sent again brings the row it made the first time, which is used instead of creating
      // a second. The new row holds only the name; code and flags from the body are added by
      // saveCatalog.
      return saveCatalog(call, first ?? create(cloud, 'catalogs', { id, merchant_id, name, is_default }));
    });
  }),

  'PATCH /merchants/:merchantId/catalogs/:catalogId': inBusiness('products:update', (call) => {
    const { cloud, body, params, actor } = call;
    const filter = { id: params.catalogId, merchant_id: actor.store.merchant_id };
    const catalog = found(cloud.db.find('catalogs', filter), 'Catalog');
    if (body.name !== undefined) requireText(body, 'name', 1, 255);
    const users = { catalog_id: catalog.id, deleted_at: null };
    // Outlets count until they are deleted, products only while they are active too. A catalog
    // that holds nothing but inactive products can therefore be archived.
    const isUsed = cloud.db.find('stores', users) ?? cloud.db.find('products', { ...users, is_active: 1 });
    if (isUsed && body.is_active !== undefined && !isFlagOn(body.is_active)) {
      throw conflict('Outlets or products still use this catalog.');
    }
    return saveCatalog(call, catalog);
  }),

  'POST /merchants/:merchantId/shelf-labels': inBusiness('products:update', (call) => {
    const { cloud, body } = call;
    // The right is asked for at the outlet named in the body, as the entry above only checks the
    // business.
    const { id: store_id } = businessOutletActorOf(call, requireText(body, 'store_id'), 'products:update').store;
    const name = requireText(body, 'name', 1, 80);
    return oncePerForm(call, 'product_categories', { store_id }, (id, first) => {
      const labels = cloud.db.where('product_categories', { store_id, deleted_at: null });
      // When a form is sent again, its own label is there already and must not be refused as its
      // own namesake.
      const others = labels.filter((label) => label.id !== id);
      if (namesakeOf(others, name)) throw conflict('This outlet has a category of that name already.');
      // A new label goes to the end: with three labels in use it gets 3. A repeated form keeps the
      // place it was given.
      const sort_order = first?.sort_order ?? labels.length;
      return pick(create(cloud, 'product_categories', { id, store_id, name, sort_order }), ['id', 'name', 'store_id']);
    });
  }),
});
