// What an outlet charges a walk-in today, worked out as its tills do it.
import {
  type Discount,
  offerAt,
  offerOn,
  resolvePosUnitPriceCents,
  type SoldUnit,
} from '#lib/trade/money/product-prices.ts';
import type { Cloud } from '../core/cloud.ts';
import { pricedBetween, type Times } from '../core/past-prices.ts';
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
  settings: Row<'store_settings'> | undefined;
}

/** Null: any percentage may come off. */
export const discountCapOf = (settings: Row<'store_settings'> | undefined): number | null =>
  settings?.max_product_discount_percent || null;

function chargeOf({ product, unit, own, ofBase, settings }: PricedUnit<Unit>, atMs: number) {
  const price_cents = ofBase?.sell_price_cents ?? product.price_cents;
  const here = { ...product, price_cents, discount_cap: discountCapOf(settings) };
  const sold = { ...unit, sell_price_cents: own?.sell_price_cents ?? unit.sell_price_cents };
  return resolvePosUnitPriceCents(here, sold, atMs);
}

function pricedAtOutlet<U extends Unit>(cloud: Cloud, store_id: string, product: Product, unit: U): PricedUnit<U> {
  const ownOf = (uom_id: string | null) =>
    cloud.db.find('store_product_sell_options', { store_id, product_id: product.id, uom_id });
  const settings = cloud.db.get('store_settings', store_id);
  return { product, unit, own: ownOf(unit.uom_id), ofBase: ownOf(product.base_uom_id), settings };
}

/** The unit as the outlet sells it: at its own price, and with the offer as far as its cap lets it go. */
export function unitAtOutlet<U extends Unit>(cloud: Cloud, store_id: string, product: Product, unit: U): U {
  const priced = pricedAtOutlet(cloud, store_id, product, unit);
  const sold = { ...unit, sell_price_cents: priced.own?.sell_price_cents ?? unit.sell_price_cents };
  const offer = offerOn(product, unit, cloud.now());
  if (!offer) return sold;
  const { discount_percentage, discount_start_date, discount_end_date } = offer;
  const { listPriceCents } = chargeOf(priced, cloud.now());
  const discount_price_cents = offerAt(listPriceCents, offer, discountCapOf(priced.settings));
  return { ...sold, discount_price_cents, discount_percentage, discount_start_date, discount_end_date };
}

export const priceAtOutlet = (cloud: Cloud, store_id: string, product: Product, unit: Unit): number =>
  chargeOf(pricedAtOutlet(cloud, store_id, product, unit), cloud.now()).unitPriceCents;

/** Between the two times, an offer may have begun and ended again. */
const momentsOf = ([fromMs, toMs]: Times, ...offers: Discount[]): number[] => {
  const bounds = offers.flatMap((offer) => [offer.discount_start_date, offer.discount_end_date]);
  const within = bounds.map((bound) => Date.parse(bound ?? '')).filter((ms) => ms > fromMs && ms < toMs);
  return [fromMs, toMs, ...within];
};

interface Sold {
  product: Product;
  /** None for a product that was never given one. */
  stack: Stack | undefined;
  /** Offers count that ran at these times, as their ends are known beforehand. */
  soldAt: Times;
  /** The unit, as it was then, is the one in question. */
  isSold(unit: Unit): boolean;
}

/** All that the outlet charged between two times. */
export function pricesAtOutlet(
  cloud: Cloud,
  store_id: string,
  { product, stack, soldAt, isSold }: Sold,
  times: Times,
): number[] {
  const unit: Unit = stack ?? { uom_id: '', conversion_factor: 1, sell_price_cents: null };
  const priced = pricedAtOutlet(cloud, store_id, product, unit);
  const optionsOf = (option: Option | undefined) =>
    pricedBetween(cloud, 'store_product_sell_options', option, ...times);
  const [owns, ofBases] = [optionsOf(priced.own), optionsOf(priced.ofBase)];
  const caps = pricedBetween(cloud, 'store_settings', priced.settings, ...times);
  const units = stack ? pricedBetween(cloud, 'product_uom_stacks', stack, ...times) : [];
  return pricedBetween(cloud, 'products', product, ...times).flatMap((product) => {
    // A till of an earlier build holds a percentage to the cap, and a fixed price to none. What lasts is no such price.
    const settingsThen = times[2] || product?.discount_percentage ? caps : [...caps, undefined];
    return [unit, ...units].flatMap((unit) =>
      owns.flatMap((own) =>
        ofBases.flatMap((ofBase) =>
          settingsThen.flatMap((settings) =>
            product && unit && isSold(unit)
              ? momentsOf(soldAt, product, unit).map(
                  (atMs) => chargeOf({ product, unit, own, ofBase, settings }, atMs).unitPriceCents,
                )
              : [],
          ),
        ),
      ),
    );
  });
}

/** Of one base unit. */
export function basePriceAtOutlet(cloud: Cloud, store_id: string, product: Product): number {
  const { id: product_id, base_uom_id: uom_id } = product;
  const unit = uom_id ? cloud.db.find('product_uom_stacks', { product_id, uom_id, deleted_at: null }) : undefined;
  return unit ? priceAtOutlet(cloud, store_id, product, unit) : product.price_cents;
}
