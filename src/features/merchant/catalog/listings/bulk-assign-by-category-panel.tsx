/*
 * Lists or delists all products of one shelf category at one branch in a single request. The panel
 * decides whether the tool is offered at all; the form inside holds the choice of branch, category
 * and direction, and sends it through assignShelf. After a successful run it calls back to the
 * owner, which reloads what it shows.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { counted } from '#lib/quantity.ts';
import { storeAudiencePlainLabel } from '#lib/trade/people/store-targets.ts';
import { errorMessage } from '#lib/values.ts';
import { assignShelf } from '#services/catalog/masters.ts';
import { businessShelfLabelsQuery } from '#services/catalog/queries.ts';
import type { BusinessCatalogPage } from '#services/cloud/business/catalogs.ts';
import {
  Button,
  CollapsibleSection,
  LoadState,
  Stack,
  Switch,
  showErrorToast,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { MerchantOutletPickerChips } from '../../kit/index.ts';

interface PanelProps {
  businessId: string;
  stores: BusinessCatalogPage['stores'];
  /**
   * Called after a successful assignment and awaited, so it may return a promise.
   */
  onApplied(): unknown;
}

function AssignForm({ businessId, stores, onApplied }: PanelProps) {
  const labels = useCloudQuery(businessShelfLabelsQuery, { merchantId: businessId });
  // Read from stores on the first render only; a later change of the list does not move the
  // choice.
  const [storeId, setStoreId] = useState(stores[0]?.id ?? null);
  const [labelId, setLabelId] = useState<string>();
  const [listing, setListing] = useState(true);
  // Derived, not stored, because the labels arrive after the first render. Until one is picked, or
  // when the picked id is no longer in the list, the first label counts as chosen, and that is
  // also what the apply action sends.
  const label = labels.data?.find(({ id }) => id === labelId) ?? labels.data?.[0];

  const apply = useAction(async () => {
    // A null store id or an empty label list ends the run here, before any request.
    if (!storeId || !label) return showErrorToast('Pick a branch and category first');
    try {
      const count = await assignShelf(businessId, storeId, label.id, listing);
      showSuccessToast(`${counted(count, 'product')} ${listing ? 'listed on branch' : 'removed from branch'}`);
      // Runs only after assignShelf has succeeded; a failed assignment goes straight to the catch
      // and leaves the owner's data as it is.
      await onApplied();
    } catch (error) {
      showErrorToast(errorMessage(error, 'Bulk assign failed'));
    }
  });

  return (
    <LoadState of={labels} empty="No shelf categories with products yet.">
      {(all) => (
        <>
          <MerchantOutletPickerChips
            label="Branch"
            outlets={stores.map(({ id, name, target }) => ({
              id,
              name: `${name} · ${storeAudiencePlainLabel(target)}`,
            }))}
            selectedId={storeId}
            onSelect={setStoreId}
          />
          <MerchantOutletPickerChips
            label="Shelf category"
            outlets={all.map(({ id, name, product_count: count }) => ({ id, name: `${name} · ${count ?? 0} items` }))}
            selectedId={label?.id ?? null}
            onSelect={setLabelId}
          />
          <Switch
            label={`${listing ? 'List on branch' : 'Remove from branch'} · ${label?.name}`}
            disabled={apply.busy}
            checked={listing}
            onChange={setListing}
          />
          <Button title="Apply to branch" needsNetwork loading={apply.busy} onPress={apply.run} />
        </>
      )}
    </LoadState>
  );
}

export function BulkAssignByCategoryPanel(props: PanelProps) {
  // With one branch or none there is nothing to choose between. The caller also passes an empty
  // list until its first page has arrived, so the panel appears once the stores are known.
  if (props.stores.length < 2) return null;
  return (
    <CollapsibleSection icon="layers-outline" title="Bulk assign by shelf category" defaultExpanded={false}>
      <Stack>
        <Text as="p" variant="sm" tone="muted">
          Turn on (or off) every product in a shelf label for one branch — faster than opening each product.
        </Text>
        <AssignForm {...props} />
      </Stack>
    </CollapsibleSection>
  );
}
