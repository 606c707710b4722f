/*
 * Turns all sellable units of the open outlet online or offline on the marketplace, as a full card
 * or as a compact row. The open store, the rights at that store and the loaded availability record
 * are read in turn, and each depends on the one before. From them status() picks either the reason
 * for waiting or the current counts, and the switch is usable only when a record and the update
 * right are both there. A change is written first, then the queries are refreshed, which brings
 * the new state back into the switch.
 */
import { useEffect } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { errorMessage } from '#lib/values.ts';
import { switchOutletMarketplace } from '#services/catalog/masters.ts';
import { branchUnitsQuery, outletMarketplaceQuery } from '#services/catalog/queries.ts';
import type { OutletMarketplaceAvailability } from '#services/cloud/business/outlet-assets.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Card, Row, Stack, Switch, showErrorToast, showSuccessToast, Text, useAction } from '#ui/index.ts';
import { useActiveMerchantId } from '../use-active-merchant.ts';

/**
 * An explicit false for marketplace_listed wins over the state, so a hidden outlet whose state is
 * 'online' still reads as hidden. A missing flag falls through to the state, where anything but
 * 'online' or 'partial' reads "Offline".
 */
function statusOf({ marketplace_listed, state }: OutletMarketplaceAvailability): string {
  if (marketplace_listed === false) return 'Hidden from marketplace';
  return state === 'online' ? 'Online' : state === 'partial' ? 'Partially online' : 'Offline';
}

/**
 * One entry for each condition that keeps the counts from showing. The card uses full and tone,
 * the compact row uses short. The const assertion keeps the tones as literal types instead of
 * plain strings, so they can be passed on as a Text tone.
 */
const WAITS = {
  outlet: { full: 'Unavailable until an outlet is open.', short: 'Open an outlet to use this.', tone: 'warning' },
  checking: { full: 'Checking product permissions…', short: 'Checking permissions…', tone: 'muted' },
  right: {
    full: 'You need products:update permission to use this control.',
    short: 'Needs products:update to change.',
    tone: 'warning',
  },
  loading: { full: 'Loading…', short: 'Loading…', tone: 'muted' },
  network: {
    full: "Connect to the server to load this outlet's status.",
    short: 'Connect to load status.',
    tone: 'warning',
  },
} as const;

/** For the outlet that is open on this device, never for all at once. */
export function OutletMarketplaceSwitch({ compact = false }: { compact?: boolean }) {
  const { merchantId } = useActiveMerchantId();
  const open = useAuthStore((state) => state.selectedStore);
  // The open outlet may be another business's than the workspace shows.
  const store = open && (open.merchant_id ?? merchantId) === merchantId ? open : null;
  // Asked for the matching store only, so the rights of another business's outlet never decide
  // here.
  const permission = usePermission(store?.id);
  const allowed = permission.can('products', 'update');
  // Null unless both ids are known; change() refuses to write in that case.
  const at = merchantId && store ? { merchantId, storeId: store.id } : null;
  const { data: record, loading, error } = useCloudQuery(outletMarketplaceQuery, at);
  // In an effect, so that an error is announced when it changes and not on each render.
  useEffect(() => {
    if (error) showErrorToast(errorMessage(error));
  }, [error]);

  // A partial state shows as an unchecked switch, so flipping it from there asks for true and puts
  // the remaining units online too. The outlet and the right are tested again here, apart from the
  // disabled state of the switch.
  const change = useAction(async (enabled: boolean) => {
    if (!at) return showErrorToast('Open an outlet before changing Marketplace availability.');
    if (!allowed) return showErrorToast('You do not have permission to update products for this outlet.');
    try {
      await switchOutletMarketplace(at.merchantId, at.storeId, enabled);
      // Must follow the write, or both queries would read the state from before it.
      await refreshQueries(outletMarketplaceQuery, branchUnitsQuery);
      showSuccessToast(enabled ? 'All sellable units are online' : 'All sellable units are offline');
    } catch (failure) {
      showErrorToast(errorMessage(failure, 'Failed to update Marketplace availability'));
    }
  });

  // The first obstacle wins, so the order matters: with the right tested before
  // permission.loading, a right still being read would be announced as missing. With no obstacle
  // left, a partial record with 3 of 5 units gives "Partially online · 3/5 units online" as the
  // short text.
  function status() {
    if (!store) return WAITS.outlet;
    if (permission.loading) return WAITS.checking;
    if (!allowed) return WAITS.right;
    if (!record) return loading ? WAITS.loading : WAITS.network;
    const counts = `${statusOf(record)} · ${record.online_uom_count}/${record.uom_count}`;
    return { full: `${counts} sellable units online`, short: `${counts} units online`, tone: 'strong' } as const;
  }
  const { full, short, tone } = status();

  // Also while it loads: the words beside it would wrap anew.
  const control = (
    <Switch
      aria-label="Toggle Marketplace availability for this outlet"
      checked={record?.marketplace_listed !== false && record?.state === 'online'}
      disabled={change.busy || !record || !allowed}
      onChange={change.run}
    />
  );
  const shortTitle = store?.name ? `${store.name} marketplace` : 'Outlet marketplace';
  const about = store
    ? `Set every currently sellable unit online or offline at ${store.name}.`
    : 'Open an outlet first. This control never changes every outlet at once.';
  // The switch is left out when no outlet is open or the right is refused. The second line holds
  // the status in the compact form, but the explanation in the card, which puts its status below.
  const head = (
    <Row gap="md">
      <Stack gap={2} grow style={{ minWidth: 0 }}>
        <Text weight="semiBold">{compact ? shortTitle : 'Marketplace for this outlet'}</Text>
        <Text variant="sm" tone="muted">
          {compact ? short : about}
        </Text>
      </Stack>
      {store && (allowed || permission.loading) && control}
    </Row>
  );
  if (compact) return head;
  return (
    <Card>
      <Stack gap="sm">
        {head}
        <Text variant="sm" weight="semiBold" tone={tone}>
          {full}
        </Text>
        <Text variant="xs" tone="muted">
          This controls Marketplace visibility only. POS selling, prices, and outlet listings are unchanged.
        </Text>
      </Stack>
    </Card>
  );
}
