import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { useNextEntry } from '#features/shared/use-next-entry.ts';
import { errorMessage } from '#lib/values.ts';
import { createMerchantShelfLabel } from '#services/cloud/business/listings.ts';
import { productCountLabel } from '#services/merchant/outlet-config/product-reset.ts';
import { type OutletKey, shelfLabelsQuery } from '#services/merchant/outlet-config/queries.ts';
import { Button, Grid, LoadState, Row, Stack, showErrorToast, showSuccessToast, Text, TextField } from '#ui/index.ts';
import { Hint } from '../pieces.tsx';

export function OutletCategoriesSection({ merchantId, storeId }: OutletKey) {
  const labels = useCloudQuery(shelfLabelsQuery, { merchantId });
  const [typed, setTyped] = useState('');
  const [entryId, beginNext] = useNextEntry(labels.data, () => setTyped(''));
  const name = typed.trim();
  const add = useCloudWrite(
    async () => {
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
      <Row>
        <Stack grow>
          <TextField
            label="New category"
            labelAt="hidden"
            placeholder="New category, e.g. Drugs"
            maxLength={80}
            readOnly={add.busy}
            value={typed}
            onChange={setTyped}
            onEnter={() => name && void add.run()}
          />
        </Stack>
        <Button
          variant="secondary"
          title={add.busy ? 'Adding…' : 'Add'}
          needsNetwork
          disabled={!name || add.busy}
          onPress={add.run}
        />
      </Row>
    </>
  );
}
