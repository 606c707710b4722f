import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { loadGlobalUnitCatalog } from '#services/catalog/units/unit-catalog.ts';
import type { UnitsDraft } from '#services/catalog/units/units-draft.ts';
import { loadUnitsDraft } from '#services/warehouse/unit-setup.ts';

const TABLES = ['products', 'product_uom_stacks', 'product_price_tiers', 'global_units'] as const;

/** A product's units, which follow the stored rows until one of them is edited. */
export function useUnitsEdit(productId: string) {
  const stored = useLocalQuery(TABLES, () => loadUnitsDraft(productId, loadGlobalUnitCatalog), [productId]).data;
  const [held, setHeld] = useState<UnitsDraft>();
  const [dirty, setDirty] = useState(false);
  const isOpen = (id: string) => held?.packs.some((pack) => pack.id === id && pack.expanded) ?? false;
  const draft = dirty
    ? held
    : stored && { ...stored, packs: stored.packs.map((pack) => ({ ...pack, expanded: isOpen(pack.id) })) };
  return {
    /** Undefined while it loads, and where it cannot be read. */
    draft,
    dirty,
    change(next: UnitsDraft, isEdit = true) {
      setHeld(next);
      if (isEdit) setDirty(true);
    },
    clear: () => setDirty(false),
  };
}
