// What an outlet charges a walk-in today, worked out as its tills do it.
import { resolvePosUnitPriceCents, type SoldUnit, withPercentOff } from '#lib/trade/product-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import { pricedBetween } from '../core/past-prices.ts';
import type { Row } from '../core/tables.ts';
import type { Product } from './products.ts';

type Stack = Row<'product_uom_stacks'>;
type Unit = SoldUnit & Pick<Stack, 'uom_id'>;
type Option = Row<'store_product_sell_options'>;

interface PricedUnit<U> {
  product: Product;
  unit: U;
  /** The outlet's own prices of the unit, and of the base unit. */
  own: Option | undefined;
  ofBase: Option | undefined;
  /** The most that the outlet takes off in percent. */
  cap: number | null;
}

/** The unit as the outlet sells it: at its own price, and with the product's discount. */
function soldUnit<U extends Unit>({ product, unit, own, cap }: PricedUnit<U>): U {
  const sold = { ...unit, sell_price_cents: own?.sell_price_cents ?? unit.sell_price_cents };
  return unit.uom_id === product.base_uom_id ? withPercentOff(sold, product, cap) : sold;
}

function unitPriceCents(priced: PricedUnit<Unit>, atMs: number): number {
  const { product, ofBase } = priced;
  const here = { ...product, price_cents: ofBase?.sell_price_cents ?? product.price_cents };
  return resolvePosUnitPriceCents(here, soldUnit(priced), atMs).unitPriceCents;
}

function pricedAtOutlet<U extends Unit>(cloud: Cloud, store_id: string, product: Product, unit: U): PricedUnit<U> {
  const ownOf = (uom_id: string | null) =>
    cloud.db.find('store_product_sell_options', { store_id, product_id: product.id, uom_id });
  const cap = cloud.db.get('store_settings', store_id)?.max_product_discount_percent ?? null;
  return { product, unit, own: ownOf(unit.uom_id), ofBase: ownOf(product.base_uom_id), cap };
}

export const unitAtOutlet = <U extends Unit>(cloud: Cloud, store_id: string, product: Product, unit: U): U =>
  soldUnit(pricedAtOutlet(cloud, store_id, product, unit));

export const priceAtOutlet = (cloud: Cloud, store_id: string, product: Product, unit: Unit): number =>
  unitPriceCents(pricedAtOutlet(cloud, store_id, product, unit), cloud.now());

/** The least that the outlet charged between two times, also for a product that was never given a unit. */
export function leastPriceAtOutlet(
  cloud: Cloud,
  store_id: string,
  product: Product,
  stack: Stack | undefined,
  ...times: [fromMs: number, toMs: number]
): number {
  const unit = stack ?? { uom_id: '', conversion_factor: 1, sell_price_cents: null };
  const priced = pricedAtOutlet(cloud, store_id, product, unit);
  const optionsOf = (option: Option | undefined) =>
    pricedBetween(cloud, 'store_product_sell_options', option, ...times);
  const [owns, ofBases] = [optionsOf(priced.own), optionsOf(priced.ofBase)];
  const units = stack ? pricedBetween(cloud, 'product_uom_stacks', stack, ...times) : [];
  const cents = pricedBetween(cloud, 'products', product, ...times).flatMap((product) =>
    [unit, ...units].flatMap((unit) =>
      owns.flatMap((own) =>
        ofBases.flatMap((ofBase) =>
          product && unit ? times.map((atMs) => unitPriceCents({ ...priced, product, unit, own, ofBase }, atMs)) : [],
        ),
      ),
    ),
  );
  return Math.min(...cents);
}

/** Of one base unit. */
export function basePriceAtOutlet(cloud: Cloud, store_id: string, product: Product): number {
  const { id: product_id, base_uom_id: uom_id } = product;
  const unit = uom_id ? cloud.db.find('product_uom_stacks', { product_id, uom_id, deleted_at: null }) : undefined;
  return unit ? priceAtOutlet(cloud, store_id, product, unit) : product.price_cents;
}
