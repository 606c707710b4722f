/*
 * Loads the packaging stacks of a set of products once and gives back functions that word
 * quantities in those packs. They all read the same loaded map, and a product that is not in it
 * gets an empty stack.
 */
import { useMemo } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import {
  decomposeStock,
  formatMovementQuantityLabel,
  stackRowsToPackagingUnits,
} from '#services/inventory/packaging.ts';
import { getProductUomStacksLocal } from '#services/warehouse/unit-stacks.ts';

type UomId = string | null | undefined;

/** Words stock in the packs of these products. While another set loads, the last one stays in use. */
export function usePackagingStacks(productIds: readonly UomId[]) {
  // Duplicates and empty ids drop out and the rest is sorted, so ['b', 'a', null, 'b'] gives
  // "a,b". The same products in another order keep the same key and cause no new query.
  const key = [...new Set(productIds.filter(Boolean))].sort().join(',');
  const { data } = useLocalQuery((db) => getProductUomStacksLocal(key.split(','), db), [key]);
  return useMemo(() => {
    const getStack = (productId: string) => data?.get(productId) ?? [];
    const getUnits = (productId: string) => stackRowsToPackagingUnits(getStack(productId));
    const breakdown = (productId: string, quantity: number, baseUomId?: UomId) =>
      decomposeStock(quantity, getUnits(productId), baseUomId);
    const movementLabel = (
      productId: string,
      quantity: number,
      baseUomId?: UomId,
      options?: { signed?: boolean },
    ): string => formatMovementQuantityLabel(quantity, getUnits(productId), baseUomId, options);
    // `loaded` turns true with the first answer. The functions keep their identity until `data`
    // changes, so they can stand in dependency lists.
    return {
      loaded: data !== undefined,
      getStack,
      getUnits,
      breakdown,
      shortLabel: (...stock: Parameters<typeof breakdown>) => breakdown(...stock).short,
      longLabel: (...stock: Parameters<typeof breakdown>) => breakdown(...stock).long,
      /** Also of a record below 0, which the others read as 0. */
      recordLabel: (...stock: Parameters<typeof breakdown>) =>
        stock[1] < 0 ? movementLabel(...stock) : breakdown(...stock).long,
      movementLabel,
    };
  }, [data]);
}
