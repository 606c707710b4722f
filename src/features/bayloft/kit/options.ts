/*
 * Turns places, products and suppliers into the options that a select field lists. Places and
 * suppliers become plain objects at once, while a product is wrapped in an object whose getters
 * work out SKU line, stock and pack labels on reading.
 */
import { dotted } from '#lib/values.ts';
import {
  type BayloftBalances,
  type BayloftProduct,
  type BayloftSupplier,
  MOCK_PLACES,
  qtyAt,
  qtyTotal,
} from '#services/bayloft/model.ts';
import type { Option } from '#ui/index.ts';

export const placeOptions = (places = MOCK_PLACES): Option[] =>
  places.map(({ id, name, isSellable, locationType, scopeTag }) => ({
    id,
    label: isSellable ? `${name} · Sellable` : name,
    meta: (locationType === 'warehouse' && scopeTag) || undefined,
  }));

/** A whole catalogue is offered, of which a few are seen: what stands beside a name is written when it is drawn. */
class ProductOption implements Option {
  readonly id: string;
  readonly label: string;
  readonly #product: BayloftProduct;
  readonly #stockOf: ((productId: string) => string) | undefined;

  constructor(product: BayloftProduct, stockOf?: (productId: string) => string) {
    this.id = product.id;
    this.label = product.name;
    this.#product = product;
    this.#stockOf = stockOf;
  }

  /**
   * This getter and the two below live on the prototype, so a spread copy of an option keeps `id`
   * and `label` but loses them.
   */
  get meta(): string {
    return dotted(this.#product.sku, this.#product.barcode);
  }

  get hint(): string | undefined {
    return this.#stockOf?.(this.id);
  }

  get chips(): string[] {
    return this.#product.uoms.map(({ label }) => label);
  }
}

export function productOptions(
  products: readonly BayloftProduct[],
  balances?: BayloftBalances,
  placeId?: string,
  suffix = 'in source',
): Option[] {
  // Undefined without balances, and then no option has a hint. With a place the hint reads "12 in
  // source"; without one, or with an empty id, it is the total, "40 in stock", and the suffix goes
  // unused.
  const stockOf =
    balances &&
    ((id: string) => (placeId ? `${qtyAt(balances, id, placeId)} ${suffix}` : `${qtyTotal(balances, id)} in stock`));
  return products.map((product) => new ProductOption(product, stockOf));
}

export const supplierOptions = (suppliers: readonly BayloftSupplier[]): Option[] =>
  suppliers.map(({ id, name }) => ({ id, label: name }));
