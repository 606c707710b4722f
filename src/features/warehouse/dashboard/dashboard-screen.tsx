/*
 * Shows how the chosen warehouse stands: links to its other pages, then four panels on its stock
 * and its movements. The screen settles which warehouse is meant and hands the id to Panels, which
 * runs two local queries. Each query feeds two panels: the held stock goes to the health figures
 * and the watch list, the events to the weekly bars and the recent activity. The panels only
 * derive what they show and write nothing back.
 */
import type { ReactNode } from 'react';
import { usePermission, useSeesCost } from '#features/auth/use-permission.ts';
import { ShortageRow } from '#features/catalog/list/stock-badge.tsx';
import { usePackagingStacks } from '#features/inventory/use-packaging-stacks.ts';
import { Chips } from '#features/shared/chips.tsx';
import { LinkChips } from '#features/shared/link-chips.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatStoreDate } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { sumBy } from '#lib/values.ts';
import { formatStockStatusLabel } from '#services/inventory/stock-status.ts';
import { listHeldStock, type WarehouseStockItem, warehouseStockStatus } from '#services/warehouse/warehouse-stock.ts';
import { listWarehouseEvents, type WarehouseEvent, weeklyFlow } from '#services/warehouse/weekly-flow.ts';
import {
  Card,
  EmptyState,
  Grid,
  Icon,
  ListRow,
  LoadState,
  Money,
  Page,
  Placeholder,
  ProgressBar,
  Row,
  Section,
  Stack,
  StatusBadge,
  statusTone,
  Text,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { addWarehouse } from '../create-links.ts';
import { useChosenWarehouse } from '../use-chosen-warehouse.ts';
import styles from './dashboard.module.css';
import { StockHealthRing, WeeklyFlowBars } from './gauges.tsx';

/**
 * The cap on rows for both the watch list and the recent activity, which are extracts and not
 * whole lists.
 */
const MOST_ROWS = 6;

/**
 * `path` serves three ends: it is asked of mayOpen, used as the key of the chip and opened on a
 * press. So it has to be unique here, and a link the user may not open is left out.
 */
const SECTIONS = [
  { label: 'Stock', icon: 'cube-outline', path: '/warehouse/inventory' },
  { label: 'Deliveries', icon: 'download-outline', path: '/warehouse/stock-receive' },
  { label: 'Transfers', icon: 'swap-horizontal-outline', path: '/warehouse/transfers' },
  { label: 'Catalogue', icon: 'book-outline', path: '/warehouse/catalogue' },
  { label: 'Suppliers', icon: 'people-outline', path: '/warehouse/suppliers' },
] as const;

/**
 * The loading placeholder, the empty state and the panels hang on `isLoading` and `warehouse`. "No
 * warehouse yet" waits for the loading to end, so that it does not flash up before the list is
 * known. The button that creates one is offered only with the right to do so.
 */
export function WarehouseDashboardScreen() {
  const { can } = usePermission();
  const { warehouse, options, choose, isLoading } = useChosenWarehouse();
  return (
    <Page subtitle={warehouse?.name ?? (isLoading ? WORDS_TO_COME : undefined)}>
      <LinkChips
        label="More about the warehouse"
        links={SECTIONS.filter(({ path }) => mayOpen(path, can)).map(({ path, ...look }) => ({
          ...look,
          key: path,
          // Hands the choice on, so that the page opened can start from the same warehouse.
          // Without one the id is undefined.
          onPress: () => router.push({ pathname: path, params: { warehouseId: warehouse?.id } }),
        }))}
      />
      {isLoading && <Placeholder of="figures chart" />}
      {!isLoading && !warehouse && (
        <EmptyState
          icon="business-outline"
          title="No warehouse yet"
          description="A warehouse holds stock until it is sent to an outlet's floor."
          actionLabel={can('warehouse', 'create') ? 'Create warehouse' : undefined}
          onAction={addWarehouse}
        />
      )}
      {warehouse && (
        <>
          {options.length > 1 && <Chips label="Warehouse" options={options} value={warehouse.id} onChange={choose} />}
          <Panels key={warehouse.id} warehouseId={warehouse.id} />
        </>
      )}
    </Page>
  );
}

const Panel = ({ title, children }: { title: string; children: ReactNode }) => (
  <Card>
    <Section title={title}>{children}</Section>
  </Card>
);

/**
 * Picks the moments of one kind, in the order given: of a consignment at A, a transfer at B and a
 * consignment at C, 'consignment' gives [A, C]. weeklyFlow is called with the consignments first
 * and the transfers second; both are plain lists of times, so a swap would exchange the two bars
 * without a type error.
 */
const timesOf = (events: readonly WarehouseEvent[], kind: WarehouseEvent['kind']) =>
  events.filter((event) => event.kind === kind).map(({ at }) => at);

/**
 * Mounted with the warehouse's id as its key, so another choice starts it afresh and no state of
 * the former warehouse is carried over.
 */
function Panels({ warehouseId }: { warehouseId: string }) {
  // Read once here and shared by "Stock health" and "To watch", so that both speak of the same
  // stock.
  const stock = useLocalQuery((db) => listHeldStock(warehouseId, db), [warehouseId]);
  const events = useLocalQuery((db) => listWarehouseEvents(warehouseId, db), [warehouseId]);
  return (
    <>
      <Grid min={340} gap="md" align="stretch">
        <Panel title="Stock health">
          <LoadState of={stock} empty="No stock here yet">
            {(items) => <Health items={items} />}
          </LoadState>
        </Panel>
        <Panel title="Last seven days">
          <LoadState of={events}>
            {(data) => <WeeklyFlowBars days={weeklyFlow(timesOf(data, 'consignment'), timesOf(data, 'transfer'))} />}
          </LoadState>
        </Panel>
      </Grid>
      <Grid min={340} gap="md" align="stretch">
        <Panel title="To watch">
          <LoadState of={stock}>{(items) => <WatchList items={items} />}</LoadState>
        </Panel>
        <Panel title="Recent activity">
          <LoadState of={events}>{(data) => <RecentActivity events={data} />}</LoadState>
        </Panel>
      </Grid>
    </>
  );
}

/**
 * Needs at least one item, because the ring's share is divided by `items.length`. With 10 items of
 * which 8 are in stock, it gets 8 / 10 * 100 = 80.
 */
function Health({ items }: { items: WarehouseStockItem[] }) {
  const seesCost = useSeesCost();
  const currency = useTillCurrency();
  // A status that no item has gets no entry in the map, hence the 0 that `count` falls back to.
  const byStatus = Map.groupBy(items, warehouseStockStatus);
  const count = (status: ReturnType<typeof warehouseStockStatus>) => byStatus.get(status)?.length ?? 0;
  // A negative quantity counts as nothing, so that it does not eat into the value of the other
  // goods: -3 at 500 cents adds 0, while 2.5 at 199 adds 497.5. Rounding waits for the total,
  // where these two give 498, so that the fractions of many items are not lost one by one.
  const value = sumBy(items, (item) => Math.max(0, item.stock_quantity) * item.cost_cents);
  // The counts are for everyone who sees the panel; the value at cost shows only where useSeesCost
  // allows it.
  return (
    <Stack gap="md">
      <Row gap="lg">
        <StockHealthRing healthyPct={(count('in_stock') / items.length) * 100} />
        <Stack grow gap="sm">
          {(['in_stock', 'low_stock', 'out_of_stock'] as const).map((status) => (
            <Stack key={status} gap="xs">
              <Row justify="space-between">
                <Text variant="sm">{formatStockStatusLabel(status)}</Text>
                <Text variant="sm" weight="semiBold" numeric>
                  {count(status)}
                </Text>
              </Row>
              <ProgressBar
                label={formatStockStatusLabel(status)}
                value={count(status)}
                max={items.length}
                tone={statusTone('stock', status)}
              />
            </Stack>
          ))}
        </Stack>
      </Row>
      {seesCost && (
        <Row justify="space-between">
          <Text tone="muted">Stock value at cost</Text>
          <Money cents={Math.round(value)} currency={currency} weight="bold" />
        </Row>
      )}
    </Stack>
  );
}

/**
 * Lists what is not 'in_stock', in the order of the query: it is cut to the first rows and not
 * sorted by how urgent they are.
 */
function WatchList({ items }: { items: WarehouseStockItem[] }) {
  const watched = items.filter((item) => warehouseStockStatus(item) !== 'in_stock').slice(0, MOST_ROWS);
  // Only the rows that will be shown are asked for. As a hook it must run on every render, so it
  // stands before the early return for an empty list.
  const stacks = usePackagingStacks(watched.map(({ id }) => id));
  if (watched.length === 0) return <Text tone="muted">Nothing is running low.</Text>;
  // Words the threshold and the quantity on hand by the same units of the item, so that the two
  // can be compared in the row.
  const label = (item: WarehouseStockItem, quantity: number) => stacks.shortLabel(item.id, quantity, item.base_uom_id);
  return (
    <div className={styles.rows}>
      {watched.map((item) => (
        <ShortageRow
          key={item.id}
          title={item.name}
          sku={item.sku || 'No SKU'}
          lowAt={label(item, item.low_stock_threshold)}
          onHand={label(item, item.stock_quantity)}
          status={warehouseStockStatus(item)}
        />
      ))}
    </div>
  );
}

/**
 * Takes the first rows as they come, so the query has to put the latest events first for them to
 * be the recent ones.
 */
function RecentActivity({ events }: { events: readonly WarehouseEvent[] }) {
  if (events.length === 0) return <Text tone="muted">No deliveries or transfers yet.</Text>;
  return (
    <div className={styles.rows}>
      {events.slice(0, MOST_ROWS).map(({ id, kind, reference, isOutbound, products, at }) => {
        // The badge follows the direction, the icon and the subtitle follow the kind. A transfer
        // that comes in thus reads "Transfer" with "Received", and one that goes out "Transfer"
        // with "Shipped".
        const [label, tone] = isOutbound ? (['Shipped', 'primary'] as const) : (['Received', 'success'] as const);
        return (
          <ListRow
            key={id}
            variant="inset"
            leading={<Icon name={kind === 'consignment' ? 'download-outline' : 'swap-horizontal-outline'} />}
            title={reference}
            subtitle={`${kind === 'consignment' ? 'Delivery' : 'Transfer'} · ${counted(products, 'product')}`}
            detail={formatStoreDate(at)}
            trailing={<StatusBadge label={label} tone={tone} />}
          />
        );
      })}
    </div>
  );
}
