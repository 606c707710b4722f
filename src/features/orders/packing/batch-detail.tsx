/*
 * Shows one warehouse batch with its goods to pick and its orders, and lets a permitted user move
 * it on or reassign it. Details come from the device first and from the cloud when the device
 * holds fewer orders than the batch should have. The status decides the footer: 'processing'
 * offers picking, 'packing' offers packing. Marking and reassigning go through the same `step`
 * action, which shares one busy state and reports the outcome in a toast.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { errorMessage } from '#lib/values.ts';
import { confirm } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { NO_FULFIL_PERMISSION_MESSAGE } from '#services/sales/fulfillment/delivery/delivery.ts';
import {
  type BatchDetail,
  getFulfillmentBatch,
  markBatchPacked,
  markBatchPicked,
  readOnDevice,
  reassignBatch,
} from '#services/sales/fulfillment/stages/batches.ts';
import {
  Banner,
  Button,
  Card,
  DetailPane,
  LoadState,
  OfflineNotice,
  Row,
  Section,
  Text,
  useAction,
} from '#ui/index.ts';
import { AssignSheet } from '../desk/assign-sheet.tsx';
import styles from '../queue.module.css';
import { DetailHeading, StepFooter } from '../queue-frame.tsx';
import { FulfillmentStatusMark } from '../status-mark.tsx';
import { useOrderViewer } from '../use-order-viewer.ts';
import { formatWarehouseBatchStatus, type ListedBatch, warehouseBatchMetaLine } from './batch-words.ts';

function PickLine({ line }: { line: BatchDetail['pick_lines'][number] }) {
  // Packs are preferred, and the base quantity stands in only when `packs` is null or undefined; a
  // count of 0 packs is shown as 0.
  const figures = { Qty: line.packs ?? line.total_base_qty, Orders: line.order_count };
  return (
    <div className={`${styles.line} ${styles.pickLine}`}>
      <Text weight="semiBold" lines={2} className={styles.words}>
        {line.product_name}
      </Text>
      <dl>
        {Object.entries(figures).map(([label, figure]) => (
          <div key={label}>
            <Text as="dt" variant="xs" tone="muted">
              {label}
            </Text>
            <Text as="dd" numeric variant="lg" weight={label === 'Qty' ? 'bold' : 'regular'}>
              {figure}
            </Text>
          </div>
        ))}
      </dl>
    </div>
  );
}

export function BatchDetailPane({ batch, onBack }: { batch: ListedBatch; onBack?(): void }) {
  const { id, status } = batch;
  const viewer = useOrderViewer();
  const { storeId } = viewer;
  const { isOnline } = useNetworkStatus();
  const [isReassigning, setReassigning] = useState(false);

  // The device answers at once; the cloud also knows the orders that have not come down yet.
  const local = useLocalQuery((db) => readOnDevice(batch, db), [id]);
  // A batch whose `synced` is not 1 is answered from the device alone, even when there is a
  // connection.
  const asksCloud = isOnline && batch.synced === 1;
  // Without reason to ask the cloud this yields null and sends no request. `status` is among the
  // dependencies so that the details are read again once the batch moves on.
  const remote = useLocalQuery(
    async (db) => (asksCloud ? getFulfillmentBatch(storeId, id, db) : null),
    [id, asksCloud, status],
    { once: true },
  );
  // With 3 of 5 orders on the device the batch is incomplete. The same holds while the local read
  // is still running, because missing data counts as 0 orders.
  const isIncomplete = (local.data?.items.length ?? 0) < batch.order_count;
  // The cloud's answer replaces the local one whole; the two are not merged. Its null becomes
  // undefined, the same sign for no data that the local query uses. Offline, the partial local
  // list stays and a banner says so.
  const detail = isIncomplete && asksCloud ? { ...remote, data: remote.data ?? undefined } : local;

  const numberOf = useOrderNumbers(detail.data?.items.map((item) => item.sale_id) ?? []);

  // Closing the sheet comes after the awaited work, so a failed reassignment leaves it open for
  // another try. The error ends here as a warning toast and does not reach the caller.
  const step = useAction(async (work: () => Promise<unknown>, done: string) => {
    try {
      await work();
      setReassigning(false);
      showSuccessToast(done);
    } catch (error) {
      showWarningToast(errorMessage(error, 'Could not update this batch.'));
    }
  });
  // This packs the whole batch in one go, bypassing the line-by-line lists, and therefore asks
  // first. Declining changes nothing.
  async function markPacked() {
    const question = 'Every order in it counts as packed, without its packing list, and its goods leave stock.';
    if (await confirm('Mark the batch packed?', question, { confirmText: 'Mark packed' }))
      await step.run(() => markBatchPacked(storeId, id), 'Batch packed');
  }

  // Only a synced batch needs the connection for its steps; one with another `synced` value can
  // still be marked or reassigned offline.
  const needsNetwork = batch.synced === 1 && !isOnline;
  // One flag for the step buttons in header and footer, so a running step also blocks starting a
  // second. The link to the packing lists ignores it, since it only navigates.
  const disabled = needsNetwork || !viewer.canFulfil || step.busy;
  // Packed, closed and cancelled batches are for reading: they get no reassign button, no footer
  // and no notice about permission or connection.
  const isOpen = status === 'processing' || status === 'packing';

  const header = (
    <DetailHeading
      title={batch.code}
      subtitle={`${formatWarehouseBatchStatus(status)} · ${warehouseBatchMetaLine(batch)}`}
      backLabel="Back to batches"
      onBack={onBack}
    >
      {isOpen && (
        <Button
          title="Reassign"
          variant="secondary"
          size="chrome"
          disabled={disabled}
          onPress={() => setReassigning(true)}
        />
      )}
    </DetailHeading>
  );
  // A batch being packed can be finished as a whole here or order by order on the packing lists.
  const footer = isOpen && (
    <StepFooter>
      {status === 'processing' ? (
        <Button
          size="next"
          title="Mark picked"
          loading={step.busy}
          disabled={disabled}
          onPress={() => step.run(() => markBatchPicked(storeId, id), 'Picked — its orders are on the packing lists')}
        />
      ) : (
        <Row gap="sm" grow className={styles.even}>
          <Button size="next" title="Mark packed" variant="secondary" disabled={disabled} onPress={markPacked} />
          <Button size="next" title="Packing lists" onPress={() => router.push('/packing-list-report')} />
        </Row>
      )}
    </StepFooter>
  );

  // The offline notice requires the permission, so it never stands beside the permission banner:
  // connecting would not help a user who may not fulfil.
  return (
    <DetailPane header={header} footer={footer}>
      {isOpen && !viewer.canFulfil && <Banner tone="warning">{NO_FULFIL_PERMISSION_MESSAGE}</Banner>}
      <OfflineNotice when={isOpen && viewer.canFulfil && needsNetwork}>
        Connect to mark or reassign this batch.
      </OfflineNotice>
      {isIncomplete && local.data && needsNetwork && (
        <Banner tone="warning">Some orders of this batch are not on this device, so the list is not complete.</Banner>
      )}
      {batch.notes && (
        <Text as="p" tone="muted">
          {batch.notes}
        </Text>
      )}
      <LoadState of={detail}>
        {({ pick_lines, items }) => (
          <>
            <Section title="To pick">
              <Card>
                {pick_lines.length === 0 && <Text tone="muted">Nothing to pick</Text>}
                {pick_lines.map((line) => (
                  <PickLine key={line.product_id ?? line.product_name} line={line} />
                ))}
              </Card>
            </Section>
            <Section title="Orders">
              <Card>
                {items.map((item) => (
                  <Row key={item.sale_id} gap="sm" align="center" className={styles.line}>
                    <Text className={styles.words}>
                      {item.customer_name ?? 'Walk-in Customer'} · {numberOf(item.sale_id)}
                    </Text>
                    <FulfillmentStatusMark compact status={item.status} />
                  </Row>
                ))}
              </Card>
            </Section>
          </>
        )}
      </LoadState>
      {isReassigning && (
        <AssignSheet
          mode="reassign"
          orders={detail.data?.items ?? []}
          viewer={viewer}
          busy={step.busy}
          onClose={() => setReassigning(false)}
          onAssign={({ userId }) => step.run(() => reassignBatch(storeId, id, userId), 'Batch reassigned')}
        />
      )}
    </DetailPane>
  );
}
