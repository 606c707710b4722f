/*
 * Lets a product's units differ between branches: whether a unit sells at the till, whether it
 * shows on the marketplace, and its price there. Branches loads the options of all stores and
 * keeps those where the product is listed; each one gets a BranchUnits card with its own draft,
 * permission check and save. A save sends only the changed units together with the values they
 * were loaded with, then refreshes the queries and drops the draft. The section starts collapsed.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { formatPrice } from '#lib/money.ts';
import { errorMessage, isEqual } from '#lib/values.ts';
import { saveBranchUnits } from '#services/catalog/masters.ts';
import { formatCents } from '#services/catalog/money-cells.ts';
import { branchUnitsQuery, businessCatalogQuery, outletMarketplaceQuery } from '#services/catalog/queries.ts';
import type { TierPrice } from '#services/catalog/units/volume-tiers.ts';
import type { OutletSellOptions } from '#services/cloud/business/listings.ts';
import {
  Button,
  Card,
  CollapsibleSection,
  Grid,
  LoadState,
  Row,
  Stack,
  Switch,
  showErrorToast,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';
import { useOutletCurrency } from '../../use-outlet-picker.ts';
import { BranchName, BranchPriceField } from './branch-parts.tsx';

interface SectionProps {
  businessId: string;
  productId: string;
  activeStoreIds: readonly string[];
  /** By unit. */
  volumePrices?: ReadonlyMap<string, readonly TierPrice[]>;
}

/**
 * A stored unit plus its price as the text being edited.
 */
type Unit = OutletSellOptions['units'][number] & { price_ghs: string };

function BranchUnits({ businessId, productId, volumePrices, branch }: SectionProps & { branch: OutletSellOptions }) {
  const permission = usePermission(branch.store_id);
  // Asked per outlet, so one card can be editable while the next is locked. The notice in the card
  // tells a check that is still running from a refusal.
  const allowed = permission.can('products', 'update');
  const currency = useOutletCurrency()(branch.store_id);
  const [draft, setDraft] = useState<{ of: OutletSellOptions; units: Unit[] }>();
  // Rebuilt on every render from the loaded branch. It serves as the starting rows and as the
  // baseline that a save compares with.
  const stored = branch.units.map((unit) => ({ ...unit, price_ghs: formatCents(unit.sell_price_cents) }));
  // A draft counts only for the branch object it was made from; reloaded options bring another
  // object and the stored values show again.
  const units: Unit[] = draft?.of === branch ? draft.units : stored;
  // Finds the unit by reference, so it must be called with an element of the units of the same
  // render, as the switches and price fields below do.
  const change = (unit: Unit, changes: Partial<Unit>) =>
    setDraft({ of: branch, units: units.map((each) => (each === unit ? { ...each, ...changes } : each)) });

  const save = useAction(async () => {
    // One that is sent unchanged would undo a colleague's change of it.
    const changed = units.flatMap((unit, index) => {
      // Pairing by index holds because a draft is made with map, which keeps the order and the
      // length of the stored units.
      const { is_active, marketplace_override, sell_price_cents } = stored[index] ?? unit;
      // The loaded marketplace value is the override, not the marketplace_enabled that the switch
      // displays. The switch writes both fields.
      const loaded = { is_active, marketplace_enabled: marketplace_override, sell_price_cents };
      // The baseline objects are new on each render, so the comparison has to go by content. POS
      // turned off and on again is equal and not sent. Marketplace turned on and off again leaves
      // the override false, so a unit whose override was something else before is sent.
      return isEqual(unit, stored[index]) ? [] : { ...unit, loaded };
    });
    try {
      if (changed.length > 0) await saveBranchUnits(businessId, productId, branch.store_id, changed);
      showSuccessToast('Branch units updated');
      // The draft is dropped after the refresh, not before, or the old stored values would show
      // until the new ones arrive. After a failure this part is skipped and the edits remain.
      await refreshQueries(branchUnitsQuery, businessCatalogQuery, outletMarketplaceQuery);
      setDraft(undefined);
    } catch (error) {
      showErrorToast(errorMessage(error, 'Failed to save branch units'));
    }
  });
  // Locking during a save also keeps out edits that the reset of the draft at its end would
  // discard.
  const locked = !allowed || save.busy;

  return (
    <Card>
      <Stack>
        <BranchName branch={branch} />
        {!allowed && (
          <Text variant="sm" tone={permission.loading ? 'muted' : 'warning'}>
            {permission.loading
              ? 'Checking product permissions…'
              : 'You do not have product update permission for this outlet.'}
          </Text>
        )}
        {units.map((unit) => (
          <Stack key={unit.uom_id} gap="xs" role="group" aria-label={`${unit.display_name} at ${branch.store_name}`}>
            <Text weight="semiBold">{unit.display_name}</Text>
            <Row wrap gap="lg">
              <Switch
                label="POS"
                disabled={locked}
                checked={unit.is_active}
                onChange={(is_active) => change(unit, { is_active })}
              />
              <Switch
                label="Marketplace"
                disabled={locked}
                checked={unit.marketplace_enabled === true}
                onChange={(on) => change(unit, { marketplace_enabled: on, marketplace_override: on })}
              />
            </Row>
            {unit.is_active && (
              <BranchPriceField
                label={`${unit.display_name} price`}
                labelAt="hidden"
                placeholder={`Catalog ${formatPrice(unit.master_sell_price_cents, currency)}`}
                disabled={locked}
                volumePrices={volumePrices?.get(unit.uom_id)}
                value={unit.price_ghs}
                onChange={(price_ghs) => change(unit, { price_ghs })}
              />
            )}
          </Stack>
        ))}
        <Button
          variant="secondary"
          title="Save units for this branch"
          needsNetwork
          disabled={!allowed}
          loading={save.busy}
          onPress={save.run}
        />
      </Stack>
    </Card>
  );
}

function Branches(props: SectionProps) {
  const options = useCloudQuery(branchUnitsQuery, { merchantId: props.businessId, productId: props.productId });
  // Stays undefined until the options have loaded, so that loading is not taken for an empty
  // result. The filter passes on the loaded branch objects themselves; copies would have a new
  // identity on each render and void the drafts in the cards.
  const branches = options.data?.stores.filter(({ store_id }) => props.activeStoreIds.includes(store_id));
  // The query's own state is kept and only its data replaced by the filtered list. That list is
  // empty when no outlet sells the product, hence the advice to turn a branch on.
  return (
    <LoadState of={{ ...options, data: branches }} empty="Turn a branch on above to configure its units.">
      {(shown) => (
        <Grid min={260} align="start">
          {shown.map((branch) => (
            <BranchUnits key={branch.store_id} {...props} branch={branch} />
          ))}
        </Grid>
      )}
    </LoadState>
  );
}

/**
 * The props pass through unchanged. The active store ids come from saved listings, so a card
 * appears or goes only once the listings above have been saved.
 */
export const StoreProductSellOptionsSection = (props: SectionProps) => (
  <CollapsibleSection title="Advanced: units on each branch" defaultExpanded={false}>
    <Stack>
      <Text as="p" variant="sm" tone="muted">
        By default every branch inherits your product's units. Change this only when one branch should sell different
        sizes — e.g. retail sells pieces, wholesale sells cartons.
      </Text>
      <Branches {...props} />
    </Stack>
  </CollapsibleSection>
);
