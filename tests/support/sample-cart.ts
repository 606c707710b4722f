/*
 * Builds sell units and a stocked product for tests of the register, empties the till's stores
 * between tests, and puts the cart into short strings to compare. The units feed the product's
 * sell options, and the stores are shared by the whole module graph, so what one test leaves in
 * them stays until they are reset.
 */
import type { SellOption } from '#services/catalog/sell-options.ts';
import type { StockedProduct } from '#services/till/register/stock.ts';
import { useCartStore } from '#state/cart-store.ts';
import { useParkedTillStore } from '#state/parked-till-store.ts';

/**
 * The id is the name in lower case, so 'Tin' gives the `tin` that the milk below names as its base
 * unit.
 */
export const sellUnit = (name: string, changes: Partial<SellOption> = {}): SellOption => ({
  uom_id: name.toLowerCase(),
  uom_name: name,
  uom_abbreviation: null,
  display_name: null,
  display_order: 0,
  conversion_factor: 1,
  allow_selling: true,
  is_default_sell: false,
  is_default_pos: false,
  is_fractional: false,
  pos_enabled: true,
  marketplace_enabled: false,
  sell_price_cents: null,
  min_sell_quantity: null,
  max_sell_quantity: null,
  discount_price_cents: null,
  discount_percentage: null,
  discount_start_date: null,
  discount_end_date: null,
  ...changes,
});

export const TIN = sellUnit('Tin');
/**
 * Twelve tins at 500 would be 6000, so the carton's own 5500 shows which price was taken.
 */
export const CARTON = sellUnit('Carton', { conversion_factor: 12, sell_price_cents: 5500, uom_abbreviation: 'CTN' });

/** 30 tins at 5.00, sold in the given units, the first by default. */
export const milk = (changes: Partial<StockedProduct> = {}, units = [TIN, CARTON]): StockedProduct => ({
  id: 'milk',
  name: 'Milk',
  price_cents: 500,
  discount_cap: null,
  base_uom_id: 'tin',
  stock_quantity: 30,
  sell_options: units,
  default_sell_option: units[0],
  ...changes,
});

export function resetTill(): void {
  // `setState` merges, so a key that the initial state lacks would survive the reset.
  useCartStore.setState(useCartStore.getInitialState());
  useParkedTillStore.setState(useParkedTillStore.getInitialState());
}

/** The cart as "2 milk:tin at 500". */
export const cartInWords = (): string[] =>
  useCartStore.getState().items.map((line) => `${line.quantity} ${line.id} at ${line.price_cents}`);
