/*
 * Lists the outlet's suppliers and narrows them by a search over name and area. The screen only
 * reads what the suppliers hook returns; its one action leads to adding a supplier elsewhere.
 */
import { useState } from 'react';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { addSupplier, NEW_SUPPLIER_PATH } from '#features/warehouse/create-links.ts';
import { holdsSearch } from '#lib/search.ts';
import type { BayloftSupplier } from '#services/bayloft/model.ts';
import { AvatarListRow, EmptyState, NoResults, VirtualList } from '#ui/index.ts';
import { useBayloft } from './bayloft-provider.tsx';
import { BayloftScreen } from './kit/bayloft-screen.tsx';
import { useSuppliers } from './use-suppliers.ts';

/**
 * The query comes first, followed by the fields to search. A field shown in the row is not
 * searchable until it is passed here as well.
 */
const filterBayloftSuppliersBySearch = (suppliers: readonly BayloftSupplier[], query: string) =>
  suppliers.filter(({ name, area }) => holdsSearch(query, name, area));

export function SuppliersScreen() {
  const { can } = useBayloft();
  const { suppliers, loading, data } = useSuppliers();
  const [search, setSearch] = useState('');
  // The empty slot tells three cases apart, in this order. If 12 suppliers are loaded and the
  // search hits none, it says so, because the test looks at the unfiltered list. If the list is
  // empty but data arrived, the outlet has no suppliers, and adding one is offered to those who
  // may. Without data nothing can be said about the outlet, so the text asks to connect.
  return (
    <BayloftScreen
      waiting={loading}
      subtitle="Rolodex only. Choosing a supplier here does not change stock."
      searchQuery={search}
      onSearchChange={setSearch}
      searchPlaceholder="Search suppliers…"
    >
      <VirtualList
        surface
        label="Suppliers"
        rows={filterBayloftSuppliersBySearch(suppliers, search)}
        empty={
          suppliers.length > 0 ? (
            <NoResults title="No supplier matches that search." description="Try another name or area." />
          ) : data ? (
            <EmptyState
              icon="people-outline"
              title="No suppliers assigned to this outlet"
              actionLabel={mayOpen(NEW_SUPPLIER_PATH, can) ? 'Add supplier' : undefined}
              onAction={addSupplier}
            />
          ) : (
            <EmptyState icon="people-outline" title="No suppliers loaded. Connect to receive stock from a supplier." />
          )
        }
        renderRow={({ id, name, area }) => (
          <AvatarListRow variant="inset" avatarSeed={id} title={name} subtitle={area || 'Supplier'} />
        )}
      />
    </BayloftScreen>
  );
}
