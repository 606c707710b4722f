// Products that are edited at several tills. The business's outlets share them.
import { DEMO_PEOPLE } from '../../../cloud/demo/business.ts';
import { LastWords } from '../last-words.ts';
import { newId, PRODUCTS, short } from '../picks.ts';
import type { Plan, Room } from '../room.ts';

const TEXTS = ['description', 'barcode'] as const;

const editProduct: Plan = async (till, dice) => {
  if (till.userId === DEMO_PEOPLE.akosua.id) return null;
  const [id, field, value] = [dice.pick(PRODUCTS), dice.pick(TEXTS), `${till.name}-${short(newId(dice))}`];
  const sql = 'SELECT description, barcode FROM products WHERE id = ? AND deleted_at IS NULL';
  const product = await till.page.db.first<Record<typeof field, string | null>>(sql, [id]);
  // A till that is downloading its outlet has none yet.
  if (!product) return null;
  const seen = product[field];
  return {
    told: `changes the ${field} of ${short(id)} from ${seen} to ${value}`,
    act: () => till.page.updateProduct({ id, [field]: value }),
    proof: [`SELECT 1 FROM products WHERE ${field} = ?`, value],
    book: (books) => books.section(LastWords).edit(id, field, seen, value, books.now()),
  };
};

export const catalog: Room = {
  deeds: { 'edit product': editProduct },
  views: {
    product: `SELECT p.id AS key, description, barcode, p.price_cents FROM products p
    JOIN store_products sp ON sp.product_id = p.id AND sp.store_id = ?1 WHERE p.deleted_at IS NULL`,
  },
  audit({ books, closing, compare }) {
    for (const id of PRODUCTS) books.section(LastWords).compare(id, closing('product').get(id), TEXTS, compare);
  },
};
