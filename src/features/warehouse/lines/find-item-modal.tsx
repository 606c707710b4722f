/*
 * Lets the user pick one product from a list, by search, by code or by a press. The search text
 * lives only in the open sheet; the choice goes out through onSelect, and closing is left to the
 * parent.
 */
import { useMemo, useState } from 'react';
import { findByCode } from '#lib/barcode.ts';
import { holdsSearch } from '#lib/search.ts';
import { dotted } from '#lib/values.ts';
import type { FormProduct } from '#services/warehouse/form-lines.ts';
import { Icon, ListRow, SearchField, Sheet, VirtualList } from '#ui/index.ts';

interface FindItemProps {
  visible: boolean;
  onClose(): void;
  products: readonly FormProduct[];
  selectedProductId?: string;
  onSelect(product: FormProduct): void;
}

const metaOf = ({ sku, barcode }: FormProduct) =>
  dotted(sku && `SKU ${sku}`, barcode && `BC ${barcode}`) || 'No SKU / barcode';

/**
 * Mounts the picker only while it is visible, so each opening starts with an empty search.
 */
export const FindItemModal = (props: FindItemProps) => props.visible && <OpenPicker {...props} />;

function OpenPicker({ onClose, products, selectedProductId, onSelect }: FindItemProps) {
  const [query, setQuery] = useState('');
  const found = useMemo(
    () => products.filter(({ name, sku, barcode }) => holdsSearch(query, name, sku, barcode)),
    [products, query],
  );
  // On Enter a product whose code matches the text goes before the first one found, so that a full
  // barcode does not pick another product that merely contains it. Blank text or an empty result
  // picks nothing, although blank text may still leave products listed.
  return (
    <Sheet visible title="Find item" onClose={onClose} style={{ height: 'min(640px, 85dvh)' }}>
      <SearchField
        data-wants-codes
        washed
        autoFocus
        placeholder="Type name, SKU, or barcode..."
        value={query}
        onChange={setQuery}
        onEnter={() => query.trim() && found[0] && onSelect(findByCode(found, query.trim()) ?? found[0])}
      />
      {/* So that the words stand under the title's. */}
      <div style={{ marginInline: -16 }}>
        <VirtualList
          label="Products"
          rows={found}
          empty={products.length === 0 ? 'No products in this store.' : 'No matching products.'}
          renderRow={(product) => (
            <ListRow
              variant="inset"
              title={product.name}
              subtitle={metaOf(product)}
              selected={product.id === selectedProductId}
              trailing={<Icon name={product.id === selectedProductId ? 'checkmark-circle' : 'add-circle-outline'} />}
              onPress={() => onSelect(product)}
            />
          )}
        />
      </div>
    </Sheet>
  );
}
