/*
 * Lists the goods held in isolation at the selected store and lets the user start a write-off or a
 * release for one row. The cloud query gives the rows, the search text narrows them, and one table
 * draws them as columns or as cards. Both forms end in the same `task` state: the column buttons
 * set it at once, the cards by way of a menu. While `task` belongs to the selected store, it is
 * handed to the action sheet, and closing that sheet sets it back to null.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSyncEnd } from '#features/shared/use-sync-end.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import type { IsolationRow } from '#services/warehouse/isolation.ts';
import { isolationQuery } from '#services/warehouse/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  AvatarListRow,
  Button,
  type Column,
  DataTable,
  EmptyState,
  HelperText,
  LoadState,
  MetaTitle,
  NoResults,
  Page,
  PageHeaderActions,
  Row,
  SearchField,
  Stack,
  StatusBadge,
  showActionSheet,
  showInfo,
  Text,
} from '#ui/index.ts';
import {
  INVENTORY_RETURNS_ROUTE,
  INVENTORY_ROUTE,
  ORDER_RETURNS_ROUTE,
  PHYSICAL_COUNT_ROUTE,
} from '../inventory-links.ts';
import { IsolationActionSheet } from './isolation-action-sheet.tsx';
import {
  filterIsolationBySearch,
  ISOLATION_DEPOT_EMPTY_COPY,
  ISOLATION_DEPOT_EMPTY_HINT,
  ISOLATION_DEPOT_FILTERED_EMPTY_COPY,
  ISOLATION_DEPOT_HINT,
  ISOLATION_DEPOT_PHONE_HINT,
  ISOLATION_DEPOT_SEARCH_PLACEHOLDER,
  ISOLATION_DEPOT_SUBTITLE,
  ISOLATION_DEPOT_TITLE,
  ISOLATION_RELEASE_LABEL,
  ISOLATION_WRITE_OFF_LABEL,
  type IsolationAction,
  isolationDepotKpiChipLabel,
  isolationDepotMetaTitle,
  isolationDepotTotalUnits,
  isolationRowSubtitle,
  isolationUnitsLabel,
} from './isolation-model.ts';

/** Their keys are the ways that they open. */
const LINKS = [
  {
    key: INVENTORY_RETURNS_ROUTE,
    label: 'Returns',
    icon: 'return-down-back-outline',
    onPress: () => router.push(INVENTORY_RETURNS_ROUTE),
  },
  {
    key: ORDER_RETURNS_ROUTE,
    label: 'Order returns',
    icon: 'receipt-outline',
    onPress: () => router.push(ORDER_RETURNS_ROUTE),
  },
  {
    key: PHYSICAL_COUNT_ROUTE,
    label: 'Physical count',
    icon: 'clipboard-outline',
    onPress: () => router.push(PHYSICAL_COUNT_ROUTE),
  },
] as const;

/**
 * `??` steps in for null and undefined alone, so a name that is an empty string would be shown as
 * it is.
 */
const nameOf = (row: IsolationRow) => row.product_name ?? 'Product';

export function InventoryIsolationScreen() {
  const storeId = useAuthStore((auth) => auth.selectedStore?.id);
  const { can } = usePermission();
  // With no store selected there is nothing to ask for, so null goes in place of the parameters.
  const depot = useCloudQuery(isolationQuery, storeId ? { storeId } : null);
  // Goods isolated on this device are in the cloud's list only once they have gone up.
  useSyncEnd(depot.reload);
  const [search, setSearch] = useState('');
  // The store is kept beside the row because the selected store can change while a task is open.
  // The sheet is drawn only while both ids agree, so a row picked at one store is never offered
  // under another.
  const [task, setTask] = useState<{ storeId?: string; row: IsolationRow; action: IsolationAction } | null>(null);
  // Called twice: during render with the row and the action, which gives back the handler, and
  // then by the press, which sets the task. Passing `start(row, 'release')` as `onPress` therefore
  // opens nothing by itself.
  const start = (row: IsolationRow, action: IsolationAction) => () => setTask({ storeId, row, action });

  // Serves the cards, which stay pressable without a network, so the check is made here at the
  // press and answered with a message. The column buttons are disabled instead and need no such
  // check.
  function offerActions(row: IsolationRow): void {
    if (depot.needsNetwork) showInfo('Offline', 'Connect to write off or release stock.');
    else
      showActionSheet(nameOf(row), isolationUnitsLabel(row.quantity_base), [
        { text: ISOLATION_RELEASE_LABEL, onPress: start(row, 'release') },
        { text: ISOLATION_WRITE_OFF_LABEL, style: 'destructive', onPress: start(row, 'write_off') },
        { text: 'Cancel', style: 'cancel' },
      ]);
  }

  // Spread into both action buttons, so they share one size and are disabled together. `as const`
  // keeps 'sm' and 'secondary' as literal types; without it they would widen to string.
  const button = { size: 'sm', variant: 'secondary', disabled: depot.needsNetwork } as const;
  // Built inside the component because the action cells use `start` and `button`, which depend on
  // the present store and network state.
  const columns: Column<IsolationRow>[] = [
    {
      key: 'product',
      label: 'Product',
      flex: 2,
      render: (row) => (
        <Stack gap="xs">
          <Text weight="medium" lines={1}>
            {nameOf(row)}
          </Text>
          <Text variant="sm" tone="muted" lines={1}>
            {isolationRowSubtitle(row)}
          </Text>
        </Stack>
      ),
    },
    {
      key: 'status',
      label: 'Status',
      width: 120,
      hideBelow: 800,
      // Reads nothing from the row, since being in this list is what makes the goods isolated.
      render: () => <StatusBadge label="Isolated" tone="warning" />,
    },
    {
      key: 'units',
      label: 'Held',
      width: 120,
      align: 'right',
      render: (row) => (
        <Text weight="bold" numeric>
          {isolationUnitsLabel(row.quantity_base)}
        </Text>
      ),
    },
    {
      key: 'actions',
      label: 'Actions',
      width: 300,
      align: 'right',
      // These go straight to the task, without the menu that the cards show first.
      render: (row) => (
        <Row justify="flex-end">
          <Button {...button} title={ISOLATION_WRITE_OFF_LABEL} onPress={start(row, 'write_off')} />
          <Button {...button} title={ISOLATION_RELEASE_LABEL} onPress={start(row, 'release')} />
        </Row>
      ),
    },
  ];

  // The chip and the meta title count all loaded rows, before the search, so they stand still
  // while the user types. Two empty states are kept apart: the one given to `LoadState` speaks of
  // a depot that holds nothing, the one given to the table of a search without a match, and it can
  // clear the search. Rows are keyed by `product_id`, so the list must hold a product once. The
  // back handler is a hook called within the markup, so it must run on every render and not move
  // behind a condition.
  return (
    <Page
      subtitle={ISOLATION_DEPOT_SUBTITLE}
      onBack={useSafeBackHandler(INVENTORY_ROUTE)}
      onRefresh={depot.reload}
      toolbar={
        <SearchField
          data-wants-codes
          placeholder={ISOLATION_DEPOT_SEARCH_PLACEHOLDER}
          value={search}
          onChange={setSearch}
        />
      }
      actions={<PageHeaderActions actions={LINKS.filter(({ key }) => mayOpen(key, can))} />}
    >
      <LoadState
        shape="table"
        of={depot}
        empty={
          <EmptyState
            icon="shield-checkmark-outline"
            title={ISOLATION_DEPOT_EMPTY_COPY}
            description={ISOLATION_DEPOT_EMPTY_HINT}
          />
        }
      >
        {(rows) => (
          <Stack gap="sm">
            <Row gap="md" wrap>
              <StatusBadge label={isolationDepotKpiChipLabel('Isolated', rows.length)} tone="warning" />
              <MetaTitle>{isolationDepotMetaTitle(rows.length, isolationDepotTotalUnits(rows))}</MetaTitle>
            </Row>
            <HelperText as="p">
              <span className="wide-only">{ISOLATION_DEPOT_HINT}</span>
              <span className="phone-only">{ISOLATION_DEPOT_PHONE_HINT}</span>
            </HelperText>
            <DataTable
              label={ISOLATION_DEPOT_TITLE}
              variant="list"
              columns={columns}
              rows={filterIsolationBySearch(rows, search)}
              keyExtractor={(row) => row.product_id}
              empty={<NoResults description={ISOLATION_DEPOT_FILTERED_EMPTY_COPY} onClear={() => setSearch('')} />}
              renderCard={(row) => (
                <AvatarListRow
                  variant="inset"
                  title={nameOf(row)}
                  subtitle={isolationRowSubtitle(row)}
                  trailingValue={isolationUnitsLabel(row.quantity_base)}
                  trailingLabel="Isolated"
                  trailingTone="warning"
                  sign="cube-outline"
                  showChevron
                  onPress={() => offerActions(row)}
                />
              )}
            />
          </Stack>
        )}
      </LoadState>
      {storeId && task?.storeId === storeId && (
        <IsolationActionSheet {...task} storeId={storeId} onClose={() => setTask(null)} />
      )}
    </Page>
  );
}
