/*
 * Searches the sellable units by product name and hands the picked one to onAdd. The list exists
 * only while something is typed. Units that are already on the order stay in it, ticked and not
 * pressable, so that the same unit isn't added twice.
 */
import { useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { searchByWords } from '#lib/search.ts';
import { dotted } from '#lib/values.ts';
import type { BookingProduct } from '#services/sales/booking-edit/booking-service.ts';
import { Icon, ListRow, SearchField, Stack, Text } from '#ui/index.ts';

const MOST_SHOWN = 20;

/**
 * The unit is part of the key because a product is listed once for each unit it is sold in. By
 * product alone, a crate on the order would also mark the single bottle as taken, and React keys
 * would repeat.
 */
const keyOf = (unit: BookingProduct) => `${unit.product_id}:${unit.selected_uom_id}`;

interface ProductFinderProps {
  /** One for each unit that a product is sold in. */
  products: readonly BookingProduct[];
  onOrder: readonly BookingProduct[];
  currency: string;
  onAdd(product: BookingProduct): void;
}

export function ProductFinder({ products, onOrder, currency, onAdd }: ProductFinderProps) {
  const [search, setSearch] = useState('');
  const query = search.trim();
  // The query is trimmed, so spaces alone list nothing.
  const found = query ? searchByWords(products, query, (unit) => unit.product_name ?? '').slice(0, MOST_SHOWN) : [];
  const taken = new Set(onOrder.map(keyOf));

  function add(product: BookingProduct) {
    // Emptying the search also closes the list, which leaves the field ready for the next product.
    setSearch('');
    onAdd(product);
  }

  return (
    <Stack gap="xs">
      <SearchField data-wants-codes washed placeholder="Add a product" value={search} onChange={setSearch} />
      {found.map((product) => {
        const isTaken = taken.has(keyOf(product));
        return (
          <ListRow
            key={keyOf(product)}
            dense
            muted={isTaken}
            leading={<Icon name={isTaken ? 'checkmark' : 'add'} />}
            title={product.product_name}
            subtitle={dotted(product.selected_uom_name, isTaken && 'On this order')}
            value={formatCurrency(product.unit_price_cents, currency)}
            onPress={isTaken ? undefined : () => add(product)}
          />
        );
      })}
      {query && found.length === 0 && (
        <Text variant="sm" tone="muted">
          No product matches.
        </Text>
      )}
    </Stack>
  );
}
