import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoredEdit } from '#features/shared/use-stored-edit.ts';
import { loadGlobalUnitCatalog } from '#services/catalog/units/unit-catalog.ts';
import type { UnitsDraft } from '#services/catalog/units/units-draft.ts';
import { loadUnitsDraft } from '#services/warehouse/unit-setup.ts';

/** A product's units, which follow the stored rows except where they are edited. */
export function useUnitsEdit(productId: string) {
  const query = useLocalQuery((db) => loadUnitsDraft(productId, loadGlobalUnitCatalog, undefined, db), [productId]);
  const stored = query.data;
  const edit = useStoredEdit(stored);
  const [dirty, setDirty] = useState(false);
  return {
    /** Undefined while it loads, and where it cannot be read. */
    draft: edit.value,
    opened: edit.opened,
    loading: query.loading && !stored,
    dirty,
    change(next: UnitsDraft, isEdit = true) {
      edit.change(next);
      if (isEdit) setDirty(true);
    },
    /** What is open stays open. */
    clear() {
      const isOpen = (id: string) => edit.value?.packs.some((pack) => pack.id === id && pack.expanded) ?? false;
      const packs = stored?.packs.map((pack) => ({ ...pack, expanded: isOpen(pack.id) })) ?? [];
      if (stored) edit.clear({ ...stored, packs });
      setDirty(false);
    },
  };
}
