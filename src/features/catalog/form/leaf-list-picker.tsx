/*
 * Lists the taxonomy's categories for picking one, loaded through a cloud query and drawn in a
 * virtual list. The selection and the search text belong to the caller; a press only reports the
 * leaf.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { searchChannelLeaves } from '#services/catalog/taxonomy/classifier.ts';
import { taxonomyIndexQuery } from '#services/catalog/taxonomy/queries.ts';
import { leafLabel, type TaxonomyLeaf } from '#services/catalog/taxonomy/taxonomy-index.ts';
import { LoadState, Pressable, VirtualList } from '#ui/index.ts';
import styles from './form.module.css';

/**
 * Bounds search results only; without a search the full list is shown.
 */
const MOST_FOUND = 50;

interface LeafListPickerProps {
  selectedId: string | null;
  onSelect(leaf: TaxonomyLeaf): void;
  /** Narrows the list, the best match first. */
  search?: string;
  disabled?: boolean;
}

export function LeafListPicker({ selectedId, onSelect, search = '', disabled }: LeafListPickerProps) {
  // A search of nothing but spaces counts as none and gives all leaves in the index's own order.
  // If the index is missing, the rows are empty and the list shows "No category found".
  return (
    <LoadState of={useCloudQuery(taxonomyIndexQuery, {})}>
      {(index) => (
        <div className={styles.leaves}>
          <VirtualList
            label="Categories"
            rowHeight={44}
            empty="No category found"
            rows={index && search.trim() ? searchChannelLeaves(index, search, MOST_FOUND) : (index?.leaves ?? [])}
            renderRow={(leaf) => (
              <Pressable
                data-row
                className={styles.leaf}
                aria-pressed={leaf.id === selectedId}
                disabled={disabled}
                onPress={() => onSelect(leaf)}
              >
                {leafLabel(leaf)}
              </Pressable>
            )}
          />
        </div>
      )}
    </LoadState>
  );
}
