// What goods are packed in, and what they cost by the volume. The business's outlets share both.
import { demoUnitId } from '../../../cloud/demo/business.ts';
import { LastWords } from '../last-words.ts';
import { isCashier, newId, newPrice, orFirst, PRODUCTS, short } from '../picks.ts';
import type { Plan, Room } from '../room.ts';

/**
 * One list serves the rows of both views: the first two columns belong to packs, the last to
 * volume prices, so no row carries all three.
 */
const COLUMNS = ['display_name', 'sell_price_cents', 'unit_price_cents'] as const;

/** Goods are sold in their other packs all day. */
const PASSING = [demoUnitId('Sack'), demoUnitId('Olonka')];

/** By the row's id. It never comes back. */
class Removed extends Set<string> {}

/**
 * Renames or reprices one pack that the till knows of. The base unit, whose factor is 1, is left
 * alone, and so are the PASSING units, which addOrRemovePack takes away and brings back. A
 * cashier, or a product without such a pack, gives null instead of a plan.
 */
const changePack: Plan = async (till, dice) => {
  const productId = dice.pick(PRODUCTS);
  const stack = (await till.page.getProductUomStacksLocal([productId])).get(productId) ?? [];
  const packs = stack.filter((unit) => unit.conversion_factor !== 1 && !PASSING.includes(unit.uom_id));
  if (isCashier(till) || packs.length === 0) return null;
  const pack = dice.pick(packs);
  const column = dice.pick(['display_name', 'sell_price_cents'] as const);
  const value = column === 'display_name' ? `${till.name}-${short(newId(dice))}` : newPrice(dice);
  // Saving takes the whole stack, so the other packs go along unchanged. The pack is found by
  // identity, which works because it was picked from this very list. The stack as it was read is
  // handed over beside the new one.
  const changed = stack.map((unit) => (unit === pack ? { ...unit, [column]: value } : unit));
  return {
    told: `changes the ${column} of pack ${short(pack.id)} from ${pack[column]} to ${value}`,
    act: () => till.page.saveProductUomStack(productId, changed, undefined, { stack }),
    proof: [`SELECT 1 FROM product_uom_stacks WHERE ${column} = ?`, value],
    book: (books) => books.section(LastWords).edit(pack.id, column, pack[column], value, books.now()),
  };
};

/**
 * Whether this adds or removes follows from what the till sees: if its stack holds the drawn unit,
 * that pack goes, otherwise it comes. From a base unit and a Sack, drawing Sack saves the base
 * alone, and drawing Olonka saves all three.
 */
const addOrRemovePack: Plan = async (till, dice) => {
  const [productId, uom_id] = [dice.pick(PRODUCTS), dice.pick(PASSING)];
  const stack = (await till.page.getProductUomStacksLocal([productId])).get(productId) ?? [];
  if (isCashier(till) || stack.length === 0) return null;
  const known = stack.find((unit) => unit.uom_id === uom_id);
  const added = { uom_id, conversion_factor: dice.between(2, 9), allow_selling: true };
  return {
    told: `${known ? 'removes' : 'adds'} pack ${short(uom_id)} of ${short(productId)}`,
    act: () =>
      till.page.saveProductUomStack(
        productId,
        known ? stack.filter((unit) => unit !== known) : [...stack, added],
        undefined,
        { stack },
      ),
    proof: ['SELECT 1 FROM product_uom_stacks WHERE id = ? AND deleted_at NOTNULL', known?.id ?? ''],
    // Only a removal is booked. An added pack has no id yet while it is planned, so the books
    // would have nothing to know it by.
    book: (books) => known && books.section(Removed).add(known.id),
  };
};

/**
 * Adds a tier that starts at 5 and has no upper end, in the first unit of the product's stack.
 * Without a stack there is no unit to price, hence null.
 */
const addVolumePrice: Plan = async (till, dice) => {
  const [productId, id, unitPriceCents] = [dice.pick(PRODUCTS), newId(dice), newPrice(dice)];
  const tiers = await till.page.getProductPriceTiers(productId);
  const [base] = (await till.page.getProductUomStacksLocal([productId])).get(productId) ?? [];
  if (isCashier(till) || !base) return null;
  const tier = { id, uomId: base.uom_id, minQuantity: 5, maxQuantity: null, unitPriceCents, channel: 'both' } as const;
  return {
    told: `adds the volume price ${short(id)} of ${short(productId)}`,
    act: () => till.page.saveProductPriceTiers(productId, [...tiers, tier], tiers),
    proof: ['SELECT 1 FROM product_price_tiers WHERE id = ?', id],
    // The tier is new, so null stands for the price before it.
    book: (books) => books.section(LastWords).edit(id, 'unit_price_cents', null, unitPriceCents, books.now()),
  };
};

const changeVolumePrice: Plan = async (till, dice) => {
  const productId = dice.pick(PRODUCTS);
  const tiers = await till.page.getProductPriceTiers(productId);
  if (isCashier(till) || tiers.length === 0) return null;
  const [tier, unitPriceCents] = [dice.pick(tiers), newPrice(dice)];
  // The price as this till saw it goes into the books beside the new one, so it is taken before
  // the change.
  const { id, unitPriceCents: seen } = tier;
  const changed = tiers.map((other) => (other === tier ? { ...tier, unitPriceCents } : other));
  return {
    told: `changes the volume price ${short(id)} from ${seen} to ${unitPriceCents}`,
    act: () => till.page.saveProductPriceTiers(productId, changed, tiers),
    proof: ['SELECT 1 FROM product_price_tiers WHERE unit_price_cents = ?', unitPriceCents],
    book: (books) => books.section(LastWords).edit(id, 'unit_price_cents', seen, unitPriceCents, books.now()),
  };
};

const removeVolumePrice: Plan = async (till, dice) => {
  const productId = dice.pick(PRODUCTS);
  const tiers = await till.page.getProductPriceTiers(productId);
  if (isCashier(till) || tiers.length === 0) return null;
  const { id } = dice.pick(tiers);
  return {
    told: `removes the volume price ${short(id)} of ${short(productId)}`,
    act: () =>
      till.page.saveProductPriceTiers(
        productId,
        tiers.filter((tier) => tier.id !== id),
        tiers,
      ),
    proof: ['SELECT 1 FROM product_price_tiers WHERE id = ? AND deleted_at NOTNULL', id],
    // Packs and volume prices share this set, since the audit looks both up by row id alone.
    book: (books) => books.section(Removed).add(id),
  };
};

/**
 * Packs and prices hang on the product, not on the outlet, so the join with store_products narrows
 * them to what outlet ?1 lists. Deleted rows and rows of deleted products drop out, and the audit
 * relies on that: whatever is still here counts as not removed.
 */
const ofOutlet = (columns: string, table: string) =>
  `SELECT s.product_id || ' ' || s.id AS key, s.id, uom_id, ${columns} FROM ${table} s
    JOIN products p ON p.id = s.product_id AND p.deleted_at IS NULL
    JOIN store_products sp ON sp.product_id = s.product_id AND sp.store_id = ?1 WHERE s.deleted_at IS NULL`;

export const packs: Room = {
  deeds: {
    'change pack': changePack,
    'add or remove pack': addOrRemovePack,
    'change volume price': orFirst(changeVolumePrice, addVolumePrice),
    'remove volume price': orFirst(removeVolumePrice, addVolumePrice),
  },
  views: {
    pack: ofOutlet('conversion_factor, sell_price_cents, display_name', 'product_uom_stacks'),
    'volume price': ofOutlet('min_quantity, unit_price_cents', 'product_price_tiers'),
  },
  audit({ books, closing, compare }) {
    // Goes over the rows left at closing. One that is also in Removed sets true against false.
    // Edits to a row that is gone are not compared, so a removal outweighs a change made at
    // another till.
    for (const row of [...closing('pack').values(), ...closing('volume price').values()]) {
      const id = String(row.id);
      compare(`${id} as removed:`, false, books.section(Removed).has(id));
      books.section(LastWords).compare(id, row, COLUMNS, compare);
    }
  },
};
