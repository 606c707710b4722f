// What an outlet offers: new products, those that it hides or the business withdraws, and the shelves that they stand on.
import { demoUnitId } from '../../../cloud/demo/business.ts';
import { AT_ONCE_MS, LastWords } from '../last-words.ts';
import { isCashier, newId, newPrice, orFirst, PRODUCTS, short } from '../picks.ts';
import type { Plan, Room } from '../room.ts';
import type { Till } from '../till.ts';

/** By id, with the outlet that has their goods. */
class NewProducts extends Map<string, { storeId: string; quantity: number }> {}

/**
 * By product id alone, without an outlet, because a deleted product drops out of every outlet's
 * listing. Two tills may withdraw the same one, and the set holds it once.
 */
class Withdrawn extends Set<string> {}

/** By listing: what was chosen, and when. */
class Switches extends Map<string, { isActive: number; at: number }[]> {}

const addProduct: Plan = async (till, dice) => {
  // The SKU has to start with NEW-, which is what pickNew searches for. With another start the
  // product would never be hidden, moved or withdrawn by the deeds below.
  const [id, quantity, { storeId }] = [newId(dice), dice.pick([0, 10]), till];
  // The end alone is now and then another's, too.
  const [[first = ''], sku] = [PRODUCTS, `NEW-${short(id)}-${id.slice(0, 8)}`];
  // The new product borrows the base unit of the first known product. A till that has no stack for
  // that one can't plan this.
  const [base] = (await till.page.getProductUomStacksLocal([first])).get(first) ?? [];
  if (isCashier(till) || !base) return null;
  const product = {
    ...{ id, storeId, sku, name: sku, priceCents: newPrice(dice), stockQuantity: quantity, baseUomId: base.uom_id },
    uomStacks: [
      { uom_id: base.uom_id, conversion_factor: 1 },
      { uom_id: demoUnitId('Carton'), conversion_factor: 12 },
    ],
  };
  return {
    told: `adds the product ${short(id)}, ${quantity} of them`,
    act: () => till.page.createProduct(product),
    proof: ['SELECT 1 FROM products WHERE id = ?', id],
    // The opening quantity is only a start: moveNewGoods adds to this same entry, and the audit
    // compares the sum.
    book: (books) => books.section(NewProducts).set(id, { storeId, quantity }),
  };
};

/**
 * Picks from the till's own database, so a product added elsewhere turns up only once the till has
 * heard of it. Hidden products are included, or hideOrShow could never show one again. The fixed
 * order makes the same draw over the same rows pick the same product. Null means that there is
 * none yet.
 */
async function pickNew({ page, storeId }: Till, dice: Parameters<Plan>[1]) {
  const known = await page.db.all<{ id: string; is_active: number }>(
    `SELECT p.id, sp.is_active FROM products p JOIN store_products sp ON sp.product_id = p.id AND sp.store_id = ?
     WHERE p.deleted_at IS NULL AND p.sku LIKE 'NEW-%' ORDER BY p.sku`,
    [storeId],
  );
  return known.length > 0 ? dice.pick(known) : null;
}

const hideOrShow: Plan = async (till, dice) => {
  const product = await pickNew(till, dice);
  if (isCashier(till) || !product) return null;
  const { id, is_active } = product;
  // Each outlet hides and shows for itself, so the key needs both ids; the audit builds it the
  // same way.
  const listing = `${till.storeId}:${id}`;
  return {
    told: `${is_active ? 'hides' : 'shows'} ${short(id)}`,
    act: () => till.page.toggleActiveStatus(id, !is_active, till.storeId),
    proof: ['SELECT 1 FROM store_products WHERE product_id = ? AND is_active = ?', id, Number(!is_active)],
    book(books) {
      // The whole history is kept, not just the last switch, because two tills may switch one
      // listing at nearly the same moment, and the audit then has to accept either.
      const switches = books.section(Switches);
      switches.set(listing, [...(switches.get(listing) ?? []), { isActive: Number(!is_active), at: books.now() }]);
    },
  };
};

const withdrawProduct: Plan = async (till, dice) => {
  const product = await pickNew(till, dice);
  if (isCashier(till) || !product) return null;
  const { id } = product;
  return {
    told: `withdraws ${short(id)}`,
    act: () => till.page.deleteProductPermanently({ productId: id, storeId: till.storeId, role: 'owner' }),
    proof: ['SELECT 1 FROM products WHERE id = ? AND deleted_at NOTNULL', id],
    book: (books) => books.section(Withdrawn).add(id),
  };
};

/** Also of what a colleague has hidden or withdrawn meanwhile. */
const moveNewGoods: Plan = async (till, dice) => {
  const product = await pickNew(till, dice);
  if (isCashier(till) || !product) return null;
  // The reason is a fresh id, so the proof finds this adjustment and no other.
  const [{ id: productId }, { storeId, page }, delta, reason] = [product, till, dice.pick([6, -1]), newId(dice)];
  const adjustmentType = delta > 0 ? 'restock' : 'damage';
  return {
    told: `moves ${delta} × ${short(productId)}`,
    act: () => page.recordInventoryAdjustment({ storeId, productId, delta, adjustmentType, reason }),
    proof: ['SELECT 1 FROM inventory_adjustments WHERE reason = ?', reason],
    book(books) {
      const known = books.section(NewProducts).get(productId);
      // The books follow the stock only at the outlet that added the product; a move elsewhere
      // leaves the figure alone. Opened with 10, then 6 in and 1 broken, the entry says 15.
      if (known?.storeId === storeId) known.quantity += delta;
    },
  };
};

const addLabel: Plan = async (till, dice) => {
  if (isCashier(till)) return null;
  // pickLabel knows the labels of this room by the word Shelf at the start. A renamed label keeps
  // that start and so can be picked again.
  const name = `Shelf ${short(newId(dice))}`;
  return {
    told: `adds the shelf label ${name}`,
    act: () => till.page.createCategory({ storeId: till.storeId, name }),
    proof: ['SELECT 1 FROM product_categories WHERE name = ?', name],
    // A new label has nothing to compare at closing until somebody renames it.
    book() {},
  };
};

/**
 * Reads the labels as the till has them now, and gives null if none starts with Shelf, so callers
 * must check before they use it.
 */
const pickLabel = async ({ page, storeId }: Till, dice: Parameters<Plan>[1]) => {
  const own = (await page.getCategories(storeId)).filter(({ name }) => name.startsWith('Shelf'));
  return own.length > 0 ? dice.pick(own) : null;
};

const renameLabel: Plan = async (till, dice) => {
  const [label, name] = [await pickLabel(till, dice), `Shelf ${short(newId(dice))}`];
  if (isCashier(till) || !label) return null;
  return {
    told: `renames ${label.name} to ${name}`,
    act: () => till.page.updateCategory({ id: label.id, name }),
    proof: ['SELECT 1 FROM product_categories WHERE name = ?', name],
    book: (books) => books.section(LastWords).edit(label.id, 'name', label.name, name, books.now()),
  };
};

const removeLabel: Plan = async (till, dice) => {
  const label = await pickLabel(till, dice);
  if (isCashier(till) || !label) return null;
  return {
    told: `removes ${label.name}`,
    act: () => till.page.deleteCategory(label.id),
    proof: ['SELECT 1 FROM product_categories WHERE id = ? AND deleted_at NOTNULL', label.id],
    // Nothing is booked, because the audit compares the names of those labels alone that are still
    // there at closing.
    book() {},
  };
};

const placeOnShelf: Plan = async (till, dice) => {
  const [label, productId] = [await pickLabel(till, dice), dice.pick(PRODUCTS)];
  if (isCashier(till) || !label) return null;
  const { storeId, page } = till;
  const place = { storeId, productId, shelfLabelId: label.id };
  return {
    told: `puts ${short(productId)} on ${label.name}`,
    // The page's placeOnShelf takes the database handle of an open transaction, so the call is
    // wrapped in one.
    act: () => page.withDbTransaction((db) => page.placeOnShelf(db, place)),
    proof: ['SELECT 1 FROM store_products WHERE product_id = ? AND shelf_label_id = ?', productId, label.id],
    book() {},
  };
};

export const range: Room = {
  deeds: {
    'new product': addProduct,
    'goods of new products': orFirst(moveNewGoods, addProduct),
    'hide or show product': orFirst(hideOrShow, addProduct),
    'withdraw product': orFirst(withdrawProduct, addProduct),
    'rename shelf label': orFirst(renameLabel, addLabel),
    'remove shelf label': orFirst(removeLabel, addLabel),
    'place on shelf': orFirst(placeOnShelf, addLabel),
  },
  fairRefusals: /Product not found/,
  views: {
    listing: `SELECT p.id AS key, sku, name, sp.is_active,
      coalesce(sp.shelf_label_id, p.shelf_label_id) AS shelf_label_id FROM store_products sp
    JOIN products p ON p.id = sp.product_id AND p.deleted_at IS NULL WHERE sp.store_id = ?1`,
    'shelf label': 'SELECT id AS key, name FROM product_categories WHERE store_id = ?1 AND deleted_at IS NULL',
  },
  audit({ storeId, books, closing, compare }) {
    const [words, withdrawn] = [books.section(LastWords), books.section(Withdrawn)];
    for (const [id, label] of closing('shelf label')) words.compare(id, label, ['name'], compare);
    for (const [id, { is_active }] of closing('listing')) {
      const switches = books.section(Switches).get(`${storeId}:${id}`) ?? [];
      // Without switches this is -Infinity, and the list below stays empty, which passes as
      // nothing to check.
      const lastAt = Math.max(...switches.map(({ at }) => at));
      // Switches within AT_ONCE_MS of the latest, the limit included, count as simultaneous, and
      // any of their outcomes will do. If one till hides and another shows within that time, both
      // 0 and 1 are right; if the hiding came earlier than that, only 1 is.
      const last = switches.filter(({ at }) => at >= lastAt - AT_ONCE_MS).map(({ isActive }) => isActive);
      compare(`${id} as switched:`, last.length === 0 || last.includes(Number(is_active)), true);
    }
    for (const [id, product] of books.section(NewProducts)) {
      // The books hold the new products of all outlets, while the closing views are this outlet's.
      if (product.storeId !== storeId) continue;
      // Being hidden doesn't matter here, since the listing view keeps inactive rows. Only a
      // withdrawal takes a product off the list.
      compare(`${id} on the list`, closing('listing').has(id), !withdrawn.has(id));
      if (withdrawn.has(id)) continue;
      // A floor row goes before a stock row. With neither, the quantity counts as 0, which suits a
      // product that was added with none and never moved.
      const stock = closing('floor').get(id) ?? closing('stock').get(id);
      compare(`stock of ${id}`, stock?.quantity ?? 0, product.quantity);
    }
  },
};
