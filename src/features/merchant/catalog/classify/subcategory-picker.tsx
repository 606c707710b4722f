/*
 * Picks one subcategory from a channel's list, for a single product or as the default for many. A
 * field shows the current choice and opens a sheet, where typing narrows the leaves and pressing
 * one reports it and closes the sheet. The sheet exists only while open, so each opening starts
 * with an empty search.
 */
import { useState } from 'react';
import { holdsSearch } from '#lib/search.ts';
import { searchChannelLeaves } from '#services/catalog/taxonomy/classifier.ts';
import type { ChannelTaxonomyIndex } from '#services/catalog/taxonomy/taxonomy-index.ts';
import { shortLeafLabel } from '#services/catalog/taxonomy/unclassified.ts';
import { Icon, ListRow, MetaTitle, PickerField, SearchField, Sheet, Stack, VirtualList } from '#ui/index.ts';

/**
 * The most leaves shown without a search, and the most shown for one.
 */
const [MOST_LISTED, MOST_FOUND] = [80, 30];

/**
 * Without a search the first leaves are listed in the index's own order. With one, the ranked
 * search comes first.
 */
function leavesFor(index: ChannelTaxonomyIndex, search: string) {
  if (!search) return index.leaves.slice(0, MOST_LISTED);
  const ranked = searchChannelLeaves(index, search, MOST_FOUND);
  if (ranked.length > 0) return ranked;
  // Only when the ranking finds nothing are the path and the name searched as plain text. The path
  // may be missing, and the empty text keeps "null" from becoming a word that can be found.
  return index.leaves
    .filter((leaf) => holdsSearch(search, `${leaf.breadcrumb_path ?? ''} ${leaf.name}`))
    .slice(0, MOST_FOUND);
}

interface PickerProps {
  index: ChannelTaxonomyIndex;
  /** Without one it picks the default. */
  productName?: string;
  /**
   * Null while nothing is chosen, so no row has the checkmark.
   */
  value: string | null;
  onChange(leafId: string): void;
}

function PickerSheet({ index, productName, value, onChange, onClose }: PickerProps & { onClose(): void }) {
  const [typed, setTyped] = useState('');
  // Trimmed for the search only. The field keeps the typed spaces, and spaces alone count as no
  // search.
  const search = typed.trim();
  const leaves = leavesFor(index, search);
  // Counts the leaves listed, after the cut. Without a search the line compares with the whole
  // index instead: 200 leaves give "Showing 80 of 200".
  const matches = leaves.length === 1 ? '1 match' : `${leaves.length} matches`;
  return (
    <Sheet
      visible
      title={productName ? 'Product subcategory' : 'Default subcategory'}
      subtitle={productName ?? 'Applies to products without a custom pick'}
      closeLabel="Close"
      style={{ height: 'min(560px, 78dvh)' }}
      onClose={onClose}
    >
      <Stack gap="sm">
        <SearchField washed autoFocus placeholder="Search (e.g. water, oil, soap)" value={typed} onChange={setTyped} />
        <MetaTitle>{search ? matches : `Showing ${leaves.length} of ${index.leaves.length}`}</MetaTitle>
        {/* So that the words stand under the title's. */}
        <div style={{ marginInline: -16 }}>
          <VirtualList
            label="Subcategories"
            rows={leaves}
            empty="No subcategories match that search."
            renderRow={(leaf) => {
              // A path that says the same as the label is not repeated below it.
              const [label, path] = [shortLeafLabel(leaf), leaf.breadcrumb_path?.trim()];
              return (
                <ListRow
                  dense
                  title={label}
                  subtitle={path === label ? undefined : path}
                  selected={leaf.id === value}
                  trailing={leaf.id === value && <Icon name="checkmark" size={20} />}
                  onPress={() => {
                    // The choice goes out before the sheet closes. Closing by itself reports
                    // nothing, so the earlier choice stays.
                    onChange(leaf.id);
                    onClose();
                  }}
                />
              );
            }}
          />
        </div>
      </Stack>
    </Sheet>
  );
}

/** `label` is the chosen leaf's, which may belong to another channel than the one offered. */
export function SubcategoryPicker({ label, ...picker }: PickerProps & { label: string }) {
  const [open, setOpen] = useState(false);
  // Having a product name makes this the small picker on a card, its label hidden from view but
  // naming the product. Without one it is the picker of the default.
  const { productName } = picker;
  return (
    <div style={{ flex: '1 1 200px', minWidth: 0 }}>
      <PickerField
        {...(productName
          ? { label: `Choose subcategory for ${productName}`, labelAt: 'hidden', size: 'sm' }
          : { label: 'Choose default subcategory' })}
        value={label}
        placeholder="Select a subcategory"
        onPress={() => setOpen(true)}
      />
      {open && <PickerSheet {...picker} onClose={() => setOpen(false)} />}
    </div>
  );
}
