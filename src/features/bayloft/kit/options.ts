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

export function productOptions(
  products: readonly BayloftProduct[],
  balances?: BayloftBalances,
  placeId?: string,
  suffix = 'in source',
): Option[] {
  return products.map(({ id, name, sku, barcode, uoms }) => ({
    id,
    label: name,
    meta: dotted(sku, barcode),
    hint: balances && (placeId ? `${qtyAt(balances, id, placeId)} ${suffix}` : `${qtyTotal(balances, id)} in stock`),
    chips: uoms.map(({ label }) => label),
  }));
}

export const supplierOptions = (suppliers: readonly BayloftSupplier[]): Option[] =>
  suppliers.map(({ id, name }) => ({ id, label: name }));
