/*
 * Shows the categories that belong to one outlet, with the product count of each, and adds new
 * ones by name. The labels are read for the whole merchant and narrowed to the outlet while
 * rendering. Adding sends the trimmed name with an id picked beforehand; once that succeeds the
 * field is cleared, the next id is asked for and the label query is named for refreshing, which
 * brings the new category into the grid.
 */
import { useState } from 'react';
import { AddByName } from '#features/shared/add-by-name.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { useNextEntry } from '#features/shared/use-next-entry.ts';
import { errorMessage } from '#lib/values.ts';
import { createMerchantShelfLabel } from '#services/cloud/business/listings.ts';
import { productCountLabel } from '#services/merchant/outlet-config/product-reset.ts';
import { type OutletKey, shelfLabelsQuery } from '#services/merchant/outlet-config/queries.ts';
import { Grid, LoadState, showErrorToast, showSuccessToast, Text } from '#ui/index.ts';
import { Hint } from '../pieces.tsx';

export function OutletCategoriesSection({ merchantId, storeId }: OutletKey) {
  const labels = useCloudQuery(shelfLabelsQuery, { merchantId });
  const [typed, setTyped] = useState('');
  // The id exists before the write and goes out with it. beginNext is called only after the create
  // call has succeeded, so a failed try does not ask for another id here.
  const [entryId, beginNext] = useNextEntry(labels.data, () => setTyped(''));
  const name = typed.trim();
  const add = useCloudWrite(
    async () => {
      // A rejected call skips the lines below, so the typed name stays in the field for another
      // try.
      await createMerchantShelfLabel(merchantId, { name, store_id: storeId }, entryId);
      setTyped('');
      beginNext();
      showSuccessToast(`Added category “${name}”`);
    },
    {
      refreshes: [shelfLabelsQuery],
      onError: (error) => showErrorToast(errorMessage(error, 'Could not add category')),
    },
  );
  return (
    <>
      <LoadState shape="form" of={labels}>
        {(all) => {
          // Labels with no store_id, or with that of another outlet, are left out here.
          const own = all.filter((label) => label.store_id === storeId);
          if (own.length === 0) return <Hint>No categories yet. Add one such as Drugs or Cosmetics.</Hint>;
          return (
            <Grid gap="md" min={140}>
              {own.map((label) => (
                <div key={label.id}>
                  <Text as="p" weight="semiBold" lines={1}>
                    {label.name}
                  </Text>
                  <Hint>{productCountLabel(label.product_count ?? 0)}</Hint>
                </div>
              ))}
            </Grid>
          );
        }}
      </LoadState>
      <AddByName
        label="New category"
        placeholder="New category, e.g. Drugs"
        maxLength={80}
        title={add.busy ? 'Adding…' : 'Add'}
        needsNetwork
        busy={add.busy}
        value={typed}
        onChange={setTyped}
        onAdd={add.run}
      />
    </>
  );
}
