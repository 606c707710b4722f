/*
 * A card that names the chosen catalog and opens a sheet of radios to choose another. The choice
 * itself belongs to the parent: a radio reports the id through onSelect and closes the sheet, and
 * the new catalogId comes back as a prop. Only whether the sheet is open is kept here.
 */
import { useState } from 'react';
import type { MerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { formatCatalogProductCount, storeNamesFromRefs } from '#services/merchant/outlet-wizard/options.ts';
import { Button, Card, Icon, Radio, Row, Sheet, Stack, Text, WORDS_TO_COME } from '#ui/index.ts';
import { AssignedStoresDisclosure } from '../../outlets/pieces.tsx';

interface CatalogSelectProps {
  catalogs: readonly MerchantCatalog[];
  catalogId: string | null;
  /** A missing key is still loading; null is no count. */
  productCounts: Record<string, number | null>;
  onSelect(id: string): void;
}

const titleOf = ({ name, is_default }: MerchantCatalog) => (is_default ? `${name} (Main)` : name);

export function BulkCatalogSelect({ catalogs, catalogId, productCounts, onSelect }: CatalogSelectProps) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  // Undefined while nothing is chosen, and also when the id is not in the list; both read as
  // "Select a catalog". The radios compare against this object itself, which works because both
  // come from the same array.
  const chosen = catalogs.find(({ id }) => id === catalogId);
  // Keeps the two kinds of absence apart: undefined gives "…", null gives an empty string. A count
  // of 0 is a real count and is formatted like the others.
  function countOf({ id }: MerchantCatalog): string {
    const count = productCounts[id];
    return count === undefined ? '…' : count === null ? '' : formatCatalogProductCount(count);
  }
  // Empty parts are dropped so that no comma is left hanging: a main catalog "Drinks" with a null
  // count is spoken as "Drinks (Main)".
  const spoken = chosen ? [titleOf(chosen), countOf(chosen)].filter(Boolean).join(', ') : 'not selected';
  return (
    <Stack gap="xs">
      <Text variant="sm" weight="semiBold">
        Catalog
      </Text>
      <Card accessibilityLabel={`Catalog, ${spoken}`} onPress={catalogs.length > 0 ? () => setOpen(true) : undefined}>
        <Row>
          <Stack gap={2} grow>
            <Text weight="semiBold">{chosen ? titleOf(chosen) : 'Select a catalog'}</Text>
            <Text variant="sm" tone="muted">
              {chosen ? countOf(chosen) : WORDS_TO_COME}
            </Text>
          </Stack>
          <Icon name="chevron-down" size={18} />
        </Row>
      </Card>
      <Sheet
        visible={open}
        title="Choose catalog"
        closeLabel="Close catalog list"
        style={{ maxHeight: 'min(72%, 520px)' }}
        onClose={close}
        footer={<Button variant="secondary" title="Done" onPress={close} />}
      >
        <Stack role="radiogroup" aria-label="Catalog">
          {catalogs.map((catalog) => (
            <Stack key={catalog.id} gap={0}>
              <Radio
                label={titleOf(catalog)}
                hint={countOf(catalog)}
                checked={catalog === chosen}
                onChange={() => {
                  onSelect(catalog.id);
                  close();
                }}
              />
              {catalog.assigned_stores.length > 0 && (
                <Text as="div" variant="sm" tone="muted" style={{ paddingInlineStart: 34 }}>
                  <AssignedStoresDisclosure names={storeNamesFromRefs(catalog.assigned_stores)} />
                </Text>
              )}
            </Stack>
          ))}
        </Stack>
      </Sheet>
    </Stack>
  );
}
