/*
 * Offers a business's catalogs as a row of chips, with one more for all of them.
 */
import { Chips } from '#features/shared/chips.tsx';

interface CatalogChipsProps {
  catalogs?: readonly { id: string; name: string }[];
  /** Null for all. */
  value: string | null;
  onChange(id: string | null): void;
}

/** Draws nothing for a business with one catalog. */
export function CatalogChips({ catalogs = [], value, onChange }: CatalogChipsProps) {
  if (catalogs.length < 2) return null;
  // The empty id stands for all catalogs among the chips, and becomes null again on its way out.
  const options = [{ id: '', label: 'All catalogs' }, ...catalogs.map(({ id, name }) => ({ id, label: name }))];
  return <Chips label="Catalog" options={options} value={value ?? ''} onChange={(id) => onChange(id || null)} />;
}
