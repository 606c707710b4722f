import { useState } from 'react';
import { holdsSearch } from '#lib/search.ts';
import type { BayloftSupplier } from '#services/bayloft/model.ts';
import { AvatarListRow, EmptyState, NoResults, VirtualGrid } from '#ui/index.ts';
import { BayloftScreen } from './kit/bayloft-screen.tsx';
import { useSuppliers } from './use-suppliers.ts';

const filterBayloftSuppliersBySearch = (suppliers: readonly BayloftSupplier[], query: string) =>
  suppliers.filter(({ name, area }) => holdsSearch(query, name, area));

export function SuppliersScreen() {
  const { suppliers, loading } = useSuppliers();
  const [search, setSearch] = useState('');
  return (
    <BayloftScreen
      title="Suppliers"
      waiting={loading}
      subtitle="Rolodex only. Choosing a supplier here does not change stock."
      searchQuery={search}
      onSearchChange={setSearch}
      searchPlaceholder="Search suppliers…"
    >
      <VirtualGrid
        label="Suppliers"
        minColumnWidth={300}
        rowHeight={80}
        rows={filterBayloftSuppliersBySearch(suppliers, search)}
        empty={
          suppliers.length === 0 ? (
            <EmptyState icon="people-outline" title="No suppliers loaded. Connect to receive stock from a supplier." />
          ) : (
            <NoResults title="No supplier matches that search." description="Try another name or area." />
          )
        }
        renderRow={({ id, name, area }) => <AvatarListRow avatarSeed={id} title={name} subtitle={area || 'Supplier'} />}
      />
    </BayloftScreen>
  );
}
