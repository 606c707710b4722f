/*
 * Reads the units of one product from the local database and shows them with prices in the given
 * currency. The read depends on the product id, and nothing is drawn until it has given data.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatCurrency } from '#lib/money.ts';
import { getProductUomStack } from '#services/warehouse/unit-stacks.ts';
import { ProductUnitsSummary } from '../units/product-units-summary.tsx';

interface SavedUnitsProps {
  productId: string;
  currency: string;
  canManage: boolean;
  onManage(): void;
}

/** Whoever counts the opening stock in singles needs to see what each pack holds. */
export function SavedUnits({ productId, currency, ...manage }: SavedUnitsProps) {
  const { data } = useLocalQuery((db) => getProductUomStack(productId, db), [productId]);
  if (!data) return null;
  return <ProductUnitsSummary {...manage} items={data} formatCurrency={(cents) => formatCurrency(cents, currency)} />;
}
