/*
 * Takes the catalogue operations that a till pushes (products, units, price tiers, outlet
 * listings, shelf labels and photos) and writes them to the cloud. In each handler `right` names
 * the permission that is asked for and `apply` does the writing; only products can also answer
 * with a `conflict`. Ownership is settled by `ownProduct` or `requireOwnProduct`, which throw
 * before anything of another business is changed. Operations may arrive out of order or twice, so
 * the handlers allow for rows whose product is still to come, creates that repeat, and ids that
 * were folded into another by `mergeId`.
 */
import { firstNumber, firstText, isFlagOn, type JsonRecord } from '#lib/values.ts';
import { saveOutletUnit, setListing, setOutletPrice } from '../../catalog/listings.ts';
import {
  changeProduct,
  createProduct,
  editableFields,
  ensureUnit,
  type Product,
  removeUnitRow,
  saveUnitRow,
} from '../../catalog/products.ts';
import { placeOnShelf } from '../../catalog/shelf-labels.ts';
import { withdrawProduct } from '../../catalog/withdrawn-goods.ts';
import type { Cloud } from '../../core/cloud.ts';
import { saveEdit } from '../../core/edits.ts';
import { noteChanged } from '../../core/field-changes.ts';
import { pick, requireText } from '../../core/input.ts';
import { conflict } from '../../core/refusal.ts';
import { mergeId, remove, save, survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { wire } from '../../core/wire.ts';
import { followMainPhoto, savePhoto } from '../../media/photos.ts';
import { worksAt } from '../../members/access.ts';
import { noteUnseenRemoval, tellOfUnseenRemoval, wasRemovedUnseen } from './late-edits.ts';
import { editOf, isRepeatedCreate } from './merging.ts';
import {
  type AuthoredOperation,
  cameBackMerged,
  type EntityHandler,
  isEdit,
  isRemoval,
  type NeededRight,
  notAllowed,
  rowIdOf,
} from './operation.ts';

/**
 * Spread behind the description in a `right`, and handed to `worksAt` for labels of another
 * outlet, so both places ask for the same permissions.
 */
const EDIT = ['products:update', 'products:create'] as const;

/** The product, if the cloud knows it. That of another business is out of reach. */
function ownProduct({ cloud, actor }: AuthoredOperation, id: string | null | undefined): Product | undefined {
  const product = cloud.db.get('products', id);
  // The business is compared, not the outlet, so one outlet may change a product that another
  // outlet of the same business made. A deleted product is returned as well, which is why callers
  // look at `deleted_at` themselves.
  if (product && product.merchant_id !== actor.store.merchant_id)
    throw notAllowed("change another business's products");
  return product;
}

/**
 * Shared by `conflict` and `apply`, so that what is checked for a clash is the same set of changes
 * that is written afterwards.
 */
const productEdit = (authored: AuthoredOperation, product: Product) =>
  editOf(authored, 'products', product, editableFields(authored.cloud, product.id, authored.payload));

export const products: EntityHandler = {
  isShared: true,

  // The order matters: a removal asks for the delete right even if the product is unknown. An
  // update of an unknown product counts as adding one, because `apply` creates it in that case.
  right(authored) {
    if (isRemoval(authored)) return ['delete products', 'products:delete'];
    if (!ownProduct(authored, rowIdOf(authored))) return ['add products', 'products:create'];
    return ['change products', 'products:update', ...(authored.kind === 'create' ? EDIT : [])];
  },

  conflict(authored) {
    const product = ownProduct(authored, rowIdOf(authored));
    if (!product || product.deleted_at || authored.kind === 'create' || isRemoval(authored) || cameBackMerged(authored))
      return null;
    // A clash needs both sides: something left to write here, and something changed elsewhere. If
    // either list is empty the operation goes through to `apply`.
    const { changes, changedElsewhere } = productEdit(authored, product);
    if (Object.keys(changes).length === 0 || changedElsewhere.length === 0) return null;
    const server = wire(authored.cloud.db, 'products', product, authored.actor.store.id);
    return { server, message: 'This product was changed on another device.' };
  },

  apply(authored) {
    const { cloud, actor, payload } = authored;
    const id = rowIdOf(authored);
    const product = ownProduct(authored, id);
    // This stands ahead of every write, so a create that arrives after the removal of its own id
    // does not bring the product back. The notice goes out only for such a create, not for later
    // updates of the same id.
    if (wasRemovedUnseen(authored, id)) {
      const { id: store_id, merchant_id, catalog_id } = actor.store;
      const gone = { id, store_id, tenant_id: store_id, merchant_id, catalog_id, name: firstText(payload.name) ?? '' };
      if (!product && authored.kind === 'create') tellOfUnseenRemoval(cloud, 'products', gone);
      return;
    }

    if (isRemoval(authored)) {
      // With no row to withdraw, only the removal itself is recorded. A product that is already
      // deleted is left alone, so a removal that comes twice has no second effect.
      if (!product) noteUnseenRemoval(authored, id);
      else if (!product.deleted_at) withdrawProduct(cloud, actor, product);
    } else if (!product) {
      // Only a create brings opening stock: in an update the figure is what has been left of it since.
      createProduct(cloud, actor.store, id, authored.kind === 'create' ? payload : { ...payload, stock_quantity: 0 });
    } else if (!product.deleted_at && authored.kind !== 'create') {
      // A create that comes again is older than anything that happened to the product.
      changeProduct(cloud, product, productEdit(authored, product).changes, firstNumber(payload.version));
    }
  },
};

/** Call with the product on which a row hangs. One that has yet to come is of the business that names it first. */
function requireOwnProduct(authored: AuthoredOperation, id: string | null | undefined): void {
  const { cloud, actor } = authored;
  // No id means there is nothing to check. For a known product `ownProduct` has either thrown or
  // returned it, so the lines below deal only with ids that no product has yet.
  if (!id || ownProduct(authored, id)) return;
  const { merchant_id } = actor.store;
  // The first business to name an unknown id is saved as its holder. If A sends a unit for product
  // `p` and B then names `p` too, B finds A's row here and is refused, even though `p` itself has
  // not arrived.
  const awaited = cloud.db.get('awaited_products', id) ?? save(cloud, 'awaited_products', { id, merchant_id });
  if (awaited.merchant_id !== merchant_id) throw notAllowed("change another business's products");
}

/** The id of a row that hangs on a product of the business. */
function productRowId(authored: AuthoredOperation, table: 'product_uom_stacks' | 'product_price_tiers'): string {
  const id = rowIdOf(authored);
  // Both ends are checked: the product that the stored row hangs on, and the one that the payload
  // names. With only the second check, a row of another business could be pulled over to one's own
  // product.
  requireOwnProduct(authored, authored.cloud.db.get(table, id)?.product_id);
  requireOwnProduct(authored, firstText(authored.payload.product_id));
  return id;
}

/** Another device may have made the same unit, which then stands in the place of this row. */
function standingUnit(cloud: Cloud, row: Row<'product_uom_stacks'>): Row<'product_uom_stacks'> | undefined {
  // A live row stands for itself. For a deleted one, the live row with the same product and unit
  // takes the edit; if there is none the result is undefined and the caller drops the edit.
  const { product_id, uom_id, deleted_at } = row;
  return deleted_at ? cloud.db.find('product_uom_stacks', { product_id, uom_id, deleted_at: null }) : row;
}

export const product_uom_stacks: EntityHandler = {
  isShared: true,
  right: () => ['change units and prices', ...EDIT],
  apply(authored) {
    const { cloud } = authored;
    const id = productRowId(authored, 'product_uom_stacks');
    // What is known of the id decides the path. A removal goes by id, a repeated create is
    // ignored, and an update of an unknown row saves the whole payload as a create does. Only an
    // update of a known row is cut down to its changes.
    const known = cloud.db.get('product_uom_stacks', id);
    if (isRemoval(authored)) removeUnitRow(cloud, id);
    else if (isRepeatedCreate(authored, known)) return;
    else if (!known || authored.kind === 'create') saveUnitRow(cloud, id, authored.payload);
    else {
      const unit = standingUnit(cloud, known);
      if (unit) saveUnitRow(cloud, unit.id, editOf(authored, 'product_uom_stacks', unit).changes);
    }
  },
};

export const product_price_tiers: EntityHandler = {
  isShared: true,
  right: () => ['change units and prices', ...EDIT],
  apply(authored) {
    const { cloud, payload } = authored;
    const id = productRowId(authored, 'product_price_tiers');
    const known = cloud.db.get('product_price_tiers', id);
    // Both the outlet in the payload and that of the stored tier must be the sender's, so a tier
    // can neither be taken from another outlet nor given to it. A missing id on either side
    // passes.
    const storeIds = [payload.store_id, known?.store_id];
    if (storeIds.some((storeId) => storeId && storeId !== authored.actor.store.id))
      throw notAllowed("set another outlet's prices");
    const { changes } = editOf(authored, 'product_price_tiers', known);
    // The unit may have been folded into another since the till wrote the tier, so its id is
    // resolved to the one that survived.
    const tier = { ...changes, id, uom_id: survivorId(cloud, 'global_units', firstText(changes.uom_id)) };
    if (isRemoval(authored)) remove(cloud, 'product_price_tiers', { id });
    else if (isRepeatedCreate(authored, known)) return;
    else if (known) saveEdit(cloud, 'product_price_tiers', known, tier, firstNumber(payload.version));
    else save(cloud, 'product_price_tiers', tier, { above: firstNumber(payload.version) });
  },
};

const mayList = (): NeededRight => ['change what this outlet sells', ...EDIT];

function listingOf(authored: AuthoredOperation) {
  // The entity id carries the product and unit behind its first colon: `x:rice:bag` gives `rice`
  // and `bag`. Fields of the payload override these, as they are spread last.
  const [, product_id, uom_id] = authored.entityId.split(':');
  const named: JsonRecord = { product_id, uom_id, ...authored.payload };
  const product = ownProduct(authored, requireText(named, 'product_id'));
  const listing = authored.cloud.db.find('store_products', {
    store_id: authored.actor.store.id,
    product_id: firstText(product_id),
  });
  // The payload decides first, then the listing as it stands, then true. So a product without a
  // listing, sent with no flag, comes out as sold.
  const asked = isFlagOn(named.is_active ?? listing?.is_active ?? true);
  const isActive = authored.kind !== 'delete' && !product?.deleted_at && asked;
  // A product outside the outlet's catalogue can still be switched off where a listing exists;
  // switching it on, or making a first listing for it, is refused. A product that has not arrived
  // yet is not checked.
  if (product && (isActive || !listing) && product.catalog_id !== authored.actor.store.catalog_id) {
    throw conflict("OFF_CATALOG_LISTING: this product is not in the outlet's catalog.", 'OFF_CATALOG_LISTING');
  }
  return { named, product, isActive, store_id: authored.actor.store.id, product_id: requireText(named, 'product_id') };
}

export const store_products: EntityHandler = {
  right: mayList,
  apply(authored) {
    const { cloud, payload } = authored;
    const label = payload.shelf_label_id;
    if (isEdit(authored)) {
      const product = ownProduct(authored, firstText(payload.product_id));
      // A payload without the key leaves the shelf alone, whereas an explicit null still reaches
      // `placeOnShelf`. An edit ends here and never touches whether the product is sold.
      if (product && label !== undefined) placeOnShelf(cloud, authored.actor.store.id, product.id, firstText(label));
      return;
    }
    const { product, isActive, store_id, product_id } = listingOf(authored);
    // Must be read before `setListing`, since afterwards the listing would be found and `isFirst`
    // would be false.
    const isFirst = !cloud.db.find('store_products', { store_id, product_id });
    const listing = setListing(cloud, store_id, product_id, isActive);
    // What somebody has set before the product came is a change too, which an older one must not undo.
    if (isFirst) noteChanged(cloud, 'store_products', listing, ['is_active']);
    save(cloud, 'store_products', { ...pick(payload, ['marketplace_enabled']), store_id, product_id });
    const price = firstNumber(payload.price_cents);
    // The price is set only for a known product, and only if it differs from what the listing
    // already holds.
    if (product && payload.price_cents !== undefined && price !== listing.price_cents)
      setOutletPrice(cloud, store_id, product, price);
  },
};

export const store_product_sell_options: EntityHandler = {
  right: mayList,
  apply(authored) {
    const { named, product, isActive, store_id, product_id } = listingOf(authored);
    // Used as a lookup, so `deleted_at: null` makes a removed unit count as gone. If `box` was
    // removed and the base unit is `bag`, the price for `box` lands on `bag`.
    const sold = {
      product_id,
      uom_id: survivorId(authored.cloud, 'global_units', requireText(named, 'uom_id')),
      deleted_at: null,
    };
    // A unit that the product has no more was its base unit when the price was set.
    const isGone = product?.base_uom_id && !authored.cloud.db.find('product_uom_stacks', sold);
    const uom_id = isGone ? product.base_uom_id : sold.uom_id;
    // `isActive` falls back to the state of the listing, or to true. Passing undefined when no
    // flag was sent keeps a mere price change from carrying that fallback as if the till had asked
    // for it.
    const option = {
      ...pick(named, ['sell_price_cents', 'marketplace_enabled']),
      store_id,
      product_id,
      uom_id,
      is_active: named.is_active === undefined ? undefined : isActive,
    };
    saveOutletUnit(authored.cloud, product, option, firstNumber(named.version));
  },
};

export const global_units: EntityHandler = {
  isShared: true,
  right: () => ['add units', ...EDIT],
  apply(authored) {
    const id = rowIdOf(authored);
    const { cloud, payload, actor } = authored;
    const unit = ensureUnit(cloud, { ...payload, id }, actor);
    if (unit.id === id) {
      // Another business may have said before that this id stands for another unit.
      remove(cloud, 'merged_ids', { id: `global_units:${id}` });
      return undefined;
    }
    // From here on `survivorId` can lead the sent id to the standing unit, as price tiers and sell
    // options need. The unit is also returned, so that the sender receives the row that stands.
    mergeId(cloud, 'global_units', id, unit.id);
    return { server_row: wire(cloud.db, 'global_units', unit) };
  },
};

export const product_categories: EntityHandler = {
  right: () => ['change shelf labels', ...EDIT],
  apply(authored) {
    const { cloud, actor, payload } = authored;
    const sentId = rowIdOf(authored);
    // Whoever removes a label that was folded into another means their own, not that of a colleague.
    const id = isRemoval(authored) ? sentId : survivorId(cloud, 'product_categories', sentId);
    const known = cloud.db.get('product_categories', id);
    // A known label belongs to the outlet it was made in, an unknown one to the sender's. A
    // colleague from another outlet of the same business may change it if `worksAt` grants them
    // that there.
    const home = cloud.db.get('stores', known?.store_id) ?? actor.store;
    if (home.merchant_id !== actor.store.merchant_id) throw notAllowed("change another business's shelf labels");
    if (home.id !== actor.store.id && !worksAt(cloud, home.id, actor.userId, ...EDIT))
      throw notAllowed("change another outlet's shelf labels");
    if (isRemoval(authored)) remove(cloud, 'product_categories', { id });
    else if (!isRepeatedCreate(authored, known)) {
      const { changes } = editOf(authored, 'product_categories', known);
      // `store_id` comes after the changes, so a payload cannot move a label to another outlet.
      save(cloud, 'product_categories', { ...changes, id, store_id: home.id }, { above: firstNumber(payload.version) });
    }
  },
};

/** The same file is the same photo, under whatever id it comes again. */
function photoOf(authored: AuthoredOperation) {
  const { cloud, payload } = authored;
  const known = cloud.db.get('product_images', rowIdOf(authored));
  const product_id = known?.product_id ?? requireText(payload, 'product_id');
  // Called only for its refusal; the product itself is not needed here.
  ownProduct(authored, product_id);
  const imagekit_file_id = firstText(payload.imagekit_file_id);
  // Without a file id only the row id can identify the photo. A deleted photo is not matched by
  // its file, though it is by its own id.
  const sameFile = imagekit_file_id ? { product_id, imagekit_file_id, deleted_at: null } : null;
  return { product_id, photo: known ?? (sameFile ? cloud.db.find('product_images', sameFile) : undefined) };
}

export const product_images: EntityHandler = {
  isShared: true,
  right(authored) {
    if (isRemoval(authored)) return ['delete photos', 'product_media:delete'];
    // The same file under a new id counts as a change, so it asks for the update right and not the
    // create right.
    return ['change photos', photoOf(authored).photo ? 'product_media:update' : 'product_media:create'];
  },
  apply(authored) {
    const { cloud, payload } = authored;
    const id = rowIdOf(authored);
    const { product_id, photo } = photoOf(authored);
    requireOwnProduct(authored, product_id);
    if (isRemoval(authored)) {
      // `delete_all` removes by product; otherwise one photo goes, under the id it stands by,
      // which may differ from the id that was sent.
      remove(cloud, 'product_images', isFlagOn(payload.delete_all) ? { product_id } : { id: photo?.id ?? id });
      followMainPhoto(cloud, product_id);
      return undefined;
    }
    // A new order for a photo that never arrived orders nothing.
    if (photo || payload.image_url) savePhoto(cloud, photo?.id ?? id, product_id, payload);
  },
};
