/*
 * Shows one van's details to someone who manages the fleet: its title, assignee, counts and items,
 * with a toolbar for changing it. The row comes from the parent and supplies the header and
 * counts, while the items are fetched by a query of their own, so the two can differ for a time.
 * Transfers, returns and unassigning run from the toolbar's one action; assigning, renaming and
 * deleting have controls or sheets of their own.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { dotted } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { vanItemsQuery } from '#services/field/queries.ts';
import { unassignFieldStock } from '#services/field/van/field-stock-api.ts';
import { vanInventoryCountsLabel } from '#services/field/van/van-names.ts';
import {
  Button,
  DetailPane,
  IconButton,
  LoadState,
  Obstacle,
  PageStats,
  Row,
  Section,
  StatusBadge,
  StickyFooter,
  Text,
  useAction,
  VirtualList,
} from '#ui/index.ts';
import { renderVanLine } from './van-line.tsx';
import { type VanRow, vanInventoryAssigneeLabel, vanInventoryStatusBadgeTone } from './van-rows.ts';
import { AssignVanSheet, RenameVanSheet, VanInventoryDeleteControls } from './van-sheets.tsx';
import { changeVanAsking, openVanTransfer } from './van-writes.ts';

type VanProps = { storeId: string; row: VanRow };

export const VanStatus = ({ row }: { row: VanRow }) => (
  <StatusBadge showDot label={row.card.status} tone={vanInventoryStatusBadgeTone(row)} />
);

/**
 * Transfer and Return stay open to use offline, since they only check busy. Assign, Unassign and
 * Delete are also held back without a network.
 */
function VanToolbar({ storeId, row }: VanProps) {
  const { isOnline } = useNetworkStatus();
  const [isAssigning, setAssigning] = useState(false);
  // One action takes the work as a function, so a single busy flag covers the three buttons that
  // use it: while a transfer is opening, unassigning cannot be started.
  const { run, busy } = useAction((work: () => Promise<unknown>) => work());
  // Also passed to the delete controls, so a running action blocks them as well.
  const cannotChange = busy || !isOnline;
  return (
    <Row role="toolbar" aria-label="Van Inventory actions" gap="sm" wrap grow>
      <Button
        size="sm"
        variant="outline"
        title="Transfer"
        disabled={busy}
        onPress={() => run(() => openVanTransfer(storeId, row.id, 'stock-up'))}
      />
      <Button
        size="sm"
        variant="outline"
        title="Return"
        aria-label="Return unsold"
        disabled={busy}
        onPress={() => run(() => openVanTransfer(storeId, row.id, 'return'))}
      />
      <Button
        size="sm"
        variant="ghost"
        title={row.assigned_user_id ? 'Reassign' : 'Assign'}
        disabled={cannotChange}
        onPress={() => setAssigning(true)}
      />
      <Button
        size="sm"
        variant="ghost"
        title="Unassign"
        disabled={cannotChange || !row.assigned_user_id}
        onPress={() => run(() => changeVanAsking((agreed) => unassignFieldStock(storeId, row.id, agreed)))}
      />
      {row.card.canDelete && <VanInventoryDeleteControls storeId={storeId} row={row} disabled={cannotChange} />}
      {isAssigning && <AssignVanSheet storeId={storeId} row={row} onClose={() => setAssigning(false)} />}
    </Row>
  );
}

const NO_ITEMS = {
  title: 'No items in this bag',
  reason: 'Transfer stock into this bag to see SKUs and quantities here.',
};
/**
 * Chosen over NO_ITEMS when the row counts SKUs but no lines were found: with sku_count 12 and an
 * empty list, saying the bag is empty would be wrong. With sku_count 0 the bag has nothing to
 * show.
 */
const NOT_HERE = { title: 'The items are not on this device', reason: 'Open this outlet and let it sync to see them.' };

/**
 * Leave onBack out where the list stays in view beside the details; the back button is rendered
 * only when it is given.
 */
export function VanDetail({ storeId, row, onBack }: VanProps & { onBack?(): void }) {
  // The assignee is part of the query's input, so a reassigned van is looked up under its new rep.
  const items = useCloudQuery(vanItemsQuery, { storeId, id: row.id, repId: row.assigned_user_id });
  const [isRenaming, setRenaming] = useState(false);
  // Used under the title and again in the stats, so both places name the assignee alike.
  const assignee = vanInventoryAssigneeLabel(row);
  // Handed to the pane as its footer, apart from the content that holds the item list.
  const toolbar = (
    <StickyFooter>
      <VanToolbar storeId={storeId} row={row} />
    </StickyFooter>
  );
  return (
    <DetailPane footer={toolbar}>
      {onBack && (
        <Row>
          <Button size="sm" variant="ghost" icon="arrow-back" title="Back to bag list" onPress={onBack} />
        </Row>
      )}
      <Row gap="sm">
        <div style={{ flex: 1, minWidth: 0 }}>
          <Text as="h2" variant="lg" weight="bold" lines={2}>
            {row.card.title}
          </Text>
          <Text as="p" tone="muted">
            {dotted(row.card.slug, assignee)}
          </Text>
        </div>
        <VanStatus row={row} />
        <IconButton icon="create-outline" label="Rename" needsNetwork onPress={() => setRenaming(true)} />
      </Row>
      <PageStats
        even
        items={[
          { label: 'SKUs', value: String(row.sku_count) },
          { label: 'Units', value: String(row.unit_count) },
          { label: 'Sales Rep', value: assignee },
        ]}
      />
      <Section title="Items" action={<Text tone="muted">{vanInventoryCountsLabel(row)}</Text>}>
        <LoadState of={items} empty={<Obstacle icon="cube-outline" {...(row.sku_count > 0 ? NOT_HERE : NO_ITEMS)} />}>
          {(lines) => (
            <VirtualList
              surface
              label="Items"
              rows={lines}
              keyExtractor={(line) => line.product_id}
              renderRow={renderVanLine}
            />
          )}
        </LoadState>
      </Section>
      {isRenaming && <RenameVanSheet storeId={storeId} row={row} onClose={() => setRenaming(false)} />}
    </DetailPane>
  );
}
