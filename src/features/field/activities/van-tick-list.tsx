/*
 * Lets a rep search the van's stock and tick products, for forms that need a choice from the bag.
 * The hook holds the stock, the ticks and the search text; the list only draws them and reports
 * back. A form calls the hook once at its top and passes the result down, so the ticks survive
 * when the list is taken off the screen for a later step.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { toggled } from '#lib/values.ts';
import { filterVanBagItems } from '#services/field/activities/count-units.ts';
import { listLocalBagStock } from '#services/inventory/van-stock.ts';
import { Checkbox, EmptyState, LoadState, SearchField } from '#ui/index.ts';
import styles from './activities.module.css';
import type { ActivityFormProps } from './activity-form.ts';

/** The van's products, and those that are ticked, in the order of ticking. */
export function useVanTicks({ storeId, agentUserId }: ActivityFormProps) {
  const van = useLocalQuery((db) => listLocalBagStock(storeId, agentUserId, db), [storeId, agentUserId], {
    once: true,
  });
  const [ticked, setTicked] = useState<readonly string[]>([]);
  const [search, setSearch] = useState('');
  // Works from the latest ids rather than those of the last render, so two quick taps both count.
  const toggle = (id: string) => setTicked((ids) => toggled(ids, id));
  return { van, ticked, toggle, search, setSearch };
}

export function VanBagTickList({ ticks, emptyLabel }: { ticks: ReturnType<typeof useVanTicks>; emptyLabel: string }) {
  // The search narrows only what is shown. A ticked product that does not match stays ticked and
  // is still saved. No stock at all gives the caller's empty label, while stock without a match
  // gives the search message.
  const matches = filterVanBagItems(ticks.van.data ?? [], ticks.search);
  return (
    <>
      <SearchField
        data-wants-codes
        placeholder="Search Van Inventory"
        value={ticks.search}
        onChange={ticks.setSearch}
      />
      <LoadState of={ticks.van} empty={emptyLabel}>
        {() =>
          matches.length === 0 ? (
            <EmptyState icon="search-outline" title="No matching Van Inventory SKUs." />
          ) : (
            <div className={styles.options}>
              {matches.map(({ product_id: id, product_name, sku }) => (
                <Checkbox
                  key={id}
                  label={product_name}
                  hint={sku}
                  checked={ticks.ticked.includes(id)}
                  onChange={() => ticks.toggle(id)}
                />
              ))}
            </div>
          )
        }
      </LoadState>
    </>
  );
}
