import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { PageName } from '#features/shell/page-name.tsx';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { UserError } from '#lib/user-error.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { warehousesQuery } from '#services/merchant/queries.ts';
import type { Warehouse } from '#services/warehouse/warehouses.ts';
import { Card, KeyValueList, PageStats, Section, useResponsive } from '#ui/index.ts';
import {
  MerchantGradientButton,
  MerchantStatusPill,
  RecordBrowser,
  RecordIdentity,
  WithMerchant,
} from '../kit/index.ts';

const NOT_LOADED = new UserError('Could not load warehouses. These are the ones saved on this device.');

const yesOrNo = (on: boolean) => (on ? 'Yes' : 'No');
const nameOf = ({ name }: Warehouse) => name ?? 'Warehouse';

export const MerchantWarehousesScreen = () => <WithMerchant>{(id) => <WarehouseList merchantId={id} />}</WithMerchant>;

function WarehouseList({ merchantId }: { merchantId: string }) {
  const { data, error, ...read } = useCloudQuery(warehousesQuery, { merchantId });
  const { isMobile } = useResponsive();
  const { isOnline } = useNetworkStatus();
  return (
    <RecordBrowser
      of={{ ...read, data: data?.warehouses, error: data?.failed ? NOT_LOADED : error, needsNetwork: !isOnline }}
      page={{
        eyebrow: 'Outlets',
        subtitle: (
          <>
            Organisation stock locations. Assign warehouses to outlets under{' '}
            <PageName of="/merchant/outlets">Outlet setup</PageName>.
          </>
        ),
        actions: (
          <MerchantGradientButton
            compact
            label={isMobile ? 'Add' : 'Add warehouse'}
            needsNetwork
            icon="add"
            iconPosition="start"
            onPress={() => router.push('/merchant/warehouses/create')}
          />
        ),
      }}
      searchPlaceholder="Search warehouses…"
      matches={({ name, code }, query) => [name, code].some((text) => text?.toLowerCase().includes(query))}
      ribbon={(found) => [
        { key: 'total', label: 'Warehouses', value: String(found.length), icon: 'business-outline' },
        {
          key: 'sellable',
          label: 'Sellable',
          value: String(found.filter((each) => each.is_sellable).length),
          icon: 'pricetag-outline',
        },
        {
          key: 'default',
          label: 'Default',
          value: String(found.filter((each) => each.is_default).length),
          icon: 'star-outline',
        },
      ]}
      countLine={(count) => `${count} WAREHOUSE${count === 1 ? '' : 'S'}`}
      hint="Select a row"
      empty="No warehouses yet. Create one to stock your outlets."
      rowOf={(warehouse) => ({
        sign: 'business-outline',
        title: nameOf(warehouse),
        subtitle: `${warehouse.code || '—'}${warehouse.is_default ? ' · Default' : ''}`,
        trailingBadge: warehouse.is_default ? 'MAIN' : undefined,
        badgeTone: 'neutral',
      })}
      detailTitle="Warehouse"
      emptyDetail={{
        icon: 'business-outline',
        title: 'Select a warehouse',
        description: 'Choose a row to review warehouse details.',
      }}
    >
      {(warehouse) => <WarehouseDetailPanel warehouse={warehouse} />}
    </RecordBrowser>
  );
}

function WarehouseDetailPanel({ warehouse }: { warehouse: Warehouse }) {
  const { id, code, is_default, is_sellable, location_type, created_at } = warehouse;
  return (
    <>
      <RecordIdentity sign="business-outline" id={id} name={nameOf(warehouse)} line={code || 'No code'}>
        <MerchantStatusPill label={is_default ? 'Default' : 'Warehouse'} tone={is_default ? 'success' : 'neutral'} />
      </RecordIdentity>
      <PageStats
        even
        items={[
          { label: 'Code', value: code || '—' },
          { label: 'Default', value: yesOrNo(is_default) },
          { label: 'Sellable', value: yesOrNo(is_sellable) },
        ]}
      />
      <Section title="Details">
        <Card>
          <KeyValueList
            items={[
              { label: 'Location type', value: location_type || 'warehouse' },
              { label: 'Created', value: created_at ? formatStoreDate(created_at) : '—' },
            ]}
          />
        </Card>
      </Section>
    </>
  );
}
