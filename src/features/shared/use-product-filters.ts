import { useState } from 'react';
import type { ActivityFilter } from '#services/catalog/list/store-products.ts';
import { useSettling } from './use-settled.ts';

/** What narrows a list of the outlet's products: a search, how much is in stock, and whether it is still sold. */
export function useProductFilters<StockFilter extends string>() {
  const [search, setSearch] = useState('');
  const [searched, settle] = useSettling(search);
  const [stockFilter, setStockFilter] = useState<StockFilter | 'all'>('all');
  const [activityFilter, setActivityFilter] = useState<ActivityFilter>('active');

  /** For Enter, with which a scanner ends its code. */
  function searchNow(text: string): void {
    setSearch(text);
    settle(text);
  }
  function clearFilters(): void {
    searchNow('');
    setStockFilter('all');
    setActivityFilter('active');
  }
  const filterCount = Number(stockFilter !== 'all') + Number(activityFilter !== 'active');
  return {
    search,
    searched,
    setSearch,
    searchNow,
    stockFilter,
    setStockFilter,
    activityFilter,
    setActivityFilter,
    filterCount,
    isFiltered: searched !== '' || filterCount > 0,
    clearFilters,
  };
}
