// Products that are edited at several tills. The business's outlets share them.
import { LastWords } from '../last-words.ts';
import { isCashier, newId, newPrice, PRODUCTS, short } from '../picks.ts';
import type { Plan, Room, Row } from '../room.ts';

/** Each column with the name that the form gives it. */
const FIELDS = { description: 'description', barcode: 'barcode', price_cents: 'priceCents' } as const;
/**
 * Both the choice of an edit and the audit go by this list, so a column added here is edited and
 * compared at once. It must also be in FIELDS and in both queries.
 */
const COLUMNS = ['description', 'barcode', 'price_cents'] as const satisfies (keyof typeof FIELDS)[];

const editProduct: Plan = async (till, dice) => {
  if (isCashier(till)) return null;
  const [id, column] = [dice.pick(PRODUCTS), dice.pick(COLUMNS)];
  // The proof looks for the value alone, without the product's id, so each edit needs one that
  // nothing else holds.
  const value = column === 'price_cents' ? newPrice(dice) : `${till.name}-${short(newId(dice))}`;
  const sql = 'SELECT description, barcode, price_cents FROM products WHERE id = ? AND deleted_at IS NULL';
  const product = await till.page.db.first<Row>(sql, [id]);
  // A till that is downloading its outlet has none yet.
  if (!product) return null;
  const seen = product[column] ?? null;
  return {
    told: `changes the ${column} of ${short(id)} from ${seen} to ${value}`,
    act: () => till.page.updateProduct({ id, [FIELDS[column]]: value }),
    proof: [`SELECT 1 FROM products WHERE ${column} = ?`, value],
    // The books get what the person saw as well as what they wrote, since several tills may change
    // one column before they hear of each other.
    book: (books) => books.section(LastWords).edit(id, column, seen, value, books.now()),
  };
};

export const catalog: Room = {
  deeds: { 'edit product': editProduct },
  views: {
    product: `SELECT p.id AS key, description, barcode, p.price_cents FROM products p
    JOIN store_products sp ON sp.product_id = p.id AND sp.store_id = ?1 WHERE p.deleted_at IS NULL`,
  },
  audit({ books, closing, compare }) {
    // A product missing from the view reaches compare as undefined.
    for (const id of PRODUCTS) books.section(LastWords).compare(id, closing('product').get(id), COLUMNS, compare);
  },
};
