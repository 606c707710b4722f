/*
 * Lists a store's batches from the device's own database and shows the open one in the detail
 * pane. While online the cloud is asked as well, and its order counts are laid over the local
 * rows. The open batch comes from the link's batchId first and from the screen's own state after
 * that. Once the linked batch is in the list, its id is copied into the state and then dropped
 * from the link.
 */
import { useEffect, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { listLocalFulfillmentBatches } from '#services/sales/fulfillment/stages/batch-rows.ts';
import { listFulfillmentBatches } from '#services/sales/fulfillment/stages/batches.ts';
import {
  Banner,
  Button,
  EmptyState,
  IconButton,
  ListPane,
  ListRow,
  LoadState,
  StatusBadge,
  VirtualList,
} from '#ui/index.ts';
import { QueueFrame, useQueueSplit } from '../queue-frame.tsx';
import { firstRouteParam } from '../serve/ticket-route.ts';
import { useOrderViewer } from '../use-order-viewer.ts';
import { BatchDetailPane } from './batch-detail.tsx';
import {
  formatWarehouseBatchStatus,
  type ListedBatch,
  warehouseBatchMetaLine,
  warehouseBatchStatusBadgeTone,
} from './batch-words.ts';

/** The cloud's batches are stored as they arrive, but without their orders. */
const askForSizes = async (storeId: string, db?: LocalDb) =>
  new Map((await listFulfillmentBatches(storeId, undefined, db)).map((batch) => [batch.id, batch.order_count]));

/**
 * Clears the parameter without leaving the screen. As long as it is set, it overrules openId.
 */
const forgetLink = () => router.setParams({ batchId: null });

export function WarehouseBatchScreen() {
  const { storeId } = useOrderViewer();
  const { isOnline } = useNetworkStatus();
  const isSplit = useQueueSplit();
  const [openId, setOpenId] = useState<string | null>(null);
  const local = useLocalQuery((db) => listLocalFulfillmentBatches(storeId, db), [storeId]);
  // Offline this gives null and the local counts stand. Coming back online changes the
  // dependencies, so the cloud is asked again.
  const cloud = useLocalQuery(async (db) => (isOnline ? askForSizes(storeId, db) : null), [storeId, isOnline], {
    once: true,
  });
  // A cloud count of 4 replaces a local 0, and a cloud count of 0 is kept as well. A batch that
  // the cloud did not list keeps its local count.
  const batches = (local.data ?? []).map((batch) => ({
    ...batch,
    order_count: cloud.data?.get(batch.id) ?? batch.order_count,
  }));
  // A link's own choice stands until it is there to be opened. Another in its place would be marked picked by mistake.
  const askedId = firstRouteParam(useRouteParams().batchId);
  const chosen = batches.find(({ id }) => id === (askedId ?? openId));
  // The first batch is opened unasked only where list and detail are side by side. On a narrow
  // screen that would hide the list before anything was chosen.
  const open = chosen ?? (isSplit && !askedId ? batches[0] : undefined);
  // Set during render, which makes React render again at once; the comparison ends this after one
  // more pass. It must happen before the link is dropped, or the choice would fall back to the
  // batch opened earlier.
  if (open && open.id !== openId) setOpenId(open.id);
  const isAskedOpen = Boolean(askedId && chosen);
  // Changing the route has to wait for an effect, as it must not happen during render. By then
  // openId already holds the linked batch, so the same one stays open.
  useEffect(() => {
    if (isAskedOpen) forgetLink();
  }, [isAskedOpen]);
  const close = () => setOpenId(null);
  // A link's id that is still waiting for its batch has to go, or it would win over the row just
  // pressed.
  function choose(id: string): void {
    if (askedId) forgetLink();
    setOpenId(id);
  }

  const renderRow = (batch: ListedBatch) => (
    <ListRow
      title={batch.code}
      subtitle={warehouseBatchMetaLine(batch)}
      middle={
        <StatusBadge
          label={formatWarehouseBatchStatus(batch.status)}
          tone={warehouseBatchStatusBadgeTone(batch.status)}
        />
      }
      selected={batch.id === open?.id}
      onPress={() => choose(batch.id)}
    />
  );
  const nothing = (
    <EmptyState
      icon="cube-outline"
      title="No batches to pick"
      description="Tick orders on the order desk, then Batch & assign."
      actionLabel="Open orders"
      onAction={() => router.push('/orders')}
    />
  );
  // A failed cloud request is only a notice above the list, since the local rows can be worked on
  // without it.
  const notice = cloud.error && (
    <Banner tone="warning" action={<Button title="Try again" size="sm" variant="secondary" onPress={cloud.reload} />}>
      Showing the batches on this device.
    </Banner>
  );
  return (
    <QueueFrame
      subtitle="Open a batch to work on"
      actions={
        <IconButton
          icon="refresh"
          label="Refresh batches"
          disabled={!isOnline}
          loading={cloud.loading}
          onPress={cloud.reload}
        />
      }
      top={notice}
      list={
        <ListPane onRefresh={cloud.reload}>
          <LoadState of={local} empty={nothing} isEmpty={() => batches.length === 0}>
            {() => <VirtualList label="Pick batches" rows={batches} renderRow={renderRow} />}
          </LoadState>
        </ListPane>
      }
      detail={open && <BatchDetailPane key={open.id} batch={open} onBack={isSplit ? undefined : close} />}
      emptyDetail={<EmptyState icon="list-outline" title="No batch open" />}
      detailOpen
      onCloseDetail={close}
    />
  );
}
