/*
 * Shows one transfer and offers the next step it can take, either as a page of its own or embedded
 * in the pane of a list. The status picks the step, the step names the end that has to do it, and
 * the buttons appear if this outlet is that end and the user has one of the needed rights. After
 * each action the transfer is read again, whatever the outcome. While goods are under way, the
 * items also show the stock expected after receiving.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { usePackagingStacks } from '#features/inventory/use-packaging-stacks.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { dotted, errorMessage, sumBy } from '#lib/values.ts';
import { hasApiStatus } from '#services/cloud/api-error.ts';
import { toBaseQuantity } from '#services/inventory/packaging.ts';
import { receivePreviewQuery, transferQuery } from '#services/warehouse/queries.ts';
import { requireMoved } from '#services/warehouse/server-adjustments.ts';
import { cancelTransfer, receiveTransfer, shipTransfer, type Transfer } from '#services/warehouse/transfers.ts';
import {
  Banner,
  Button,
  Card,
  DetailPane,
  EmptyState,
  KeyValueList,
  LoadState,
  Page,
  StatusBadge,
  StickyFooter,
  showInfo,
  showSuccessToast,
  useAction,
} from '#ui/index.ts';
import { useFollowedTransfers } from '../followed-papers.ts';
import { RecordHeading } from '../records-page.tsx';
import { ShipmentItems } from '../shipment-items.tsx';
import { shipmentTone, transferStatusLabel } from '../wording.ts';

/**
 * The end is the prefix of the transfer's store fields: 'source' leads to source_store_id and
 * source_store_name. Renaming it would break those lookups.
 */
const SHIP = {
  title: 'Ship transfer',
  done: 'shipped',
  rights: ['transfer_out'],
  end: 'source',
  move: shipTransfer,
} as const;
/**
 * Either of the two rights is enough, as the button asks whether the user has some right of the
 * list.
 */
const RECEIVE = {
  title: 'Receive transfer',
  done: 'received',
  rights: ['transfer_in', 'update'],
  end: 'destination',
  move: receiveTransfer,
} as const;

/**
 * A status that is not listed, such as received, has no next step and so shows neither buttons nor
 * banner. The type does not say that a lookup can come back undefined, so callers have to check.
 */
const NEXT_STEP: Record<string, typeof SHIP | typeof RECEIVE> = { draft: SHIP, pending: SHIP, shipped: RECEIVE };

export function TransferDetailScreen() {
  const { id } = useRouteParams();
  useFollowedTransfers();
  // The key mounts the body anew for another transfer, so a running action is not carried over.
  return id ? <TransferDetailBody key={id} transferId={id} /> : null;
}

interface TransferDetailProps {
  transferId: string;
  embedded?: boolean;
  onDismiss?(): void;
  onUpdated?(): unknown;
}

/**
 * Does not subscribe to transfer updates itself. The screen around it has to do so, as the detail
 * screen above does.
 */
export function TransferDetailBody({ transferId, embedded, onDismiss, onUpdated }: TransferDetailProps) {
  const goBack = useSafeBackHandler('/warehouse/transfers');
  const storeId = useScopeOutletId();
  const { can } = usePermission();
  const read = useCloudQuery(transferQuery, { id: transferId });
  const transfer = read.data;
  // Before the transfer has loaded, the status falls back to an empty text, which finds no step.
  const step = NEXT_STEP[transfer?.status ?? ''];
  // Each end does its own step, so that nobody receives goods that they have not seen.
  const isOurs = step && (transfer?.[`${step.end}_store_id`] ?? storeId) === storeId;

  // Both outcomes are handled inside then, so the promise goes on after a refusal and the reload
  // below still runs. The message is shown before the new status is read.
  const act = useAction(async () => {
    if (!step) return;
    await requireMoved(step.move(transferId)).then(
      () => showSuccessToast(`Transfer ${step.done}`),
      (error) => showInfo(`The transfer could not be ${step.done}`, errorMessage(error)),
    );
    // Also after a failure: it may be the answer that was lost.
    await Promise.all([read.reload(), onUpdated?.()]);
  });

  const cancel = useAction(async () => {
    await cancelTransfer(transferId).then(
      () => showSuccessToast('Transfer cancelled'),
      (error) => showInfo('The transfer could not be cancelled', errorMessage(error)),
    );
    // The surrounding list is refreshed along with this transfer, so its status does not differ
    // between the two.
    await Promise.all([read.reload(), onUpdated?.()]);
  });

  const title = transfer?.reference_number ?? 'Transfer';
  // For a transfer whose store id at the acting end is missing, the current outlet counts as that
  // end. Cancelling is offered just before shipping. Each button is disabled while the other one's
  // action runs, so a transfer is not shipped and cancelled at the same time.
  const button = isOurs && step.rights.some((right) => can('warehouse', right)) && (
    <>
      {step === SHIP && (
        <Button
          variant="outline"
          title="Cancel transfer"
          disabled={read.needsNetwork || act.busy}
          loading={cancel.busy}
          onPress={cancel.run}
        />
      )}
      <Button
        size="lg"
        title={step.title}
        style={step === RECEIVE ? { background: 'var(--success-fill)' } : undefined}
        disabled={read.needsNetwork || cancel.busy}
        loading={act.busy}
        onPress={act.run}
      />
    </>
  );
  // A 404 gets its own empty state ahead of the general load state, which would treat it like
  // other failures. The receiving end is told that the whole amount is added, and the other end
  // sees where the step takes place.
  const body = hasApiStatus(read.error, 404) ? (
    <EmptyState icon="swap-horizontal-outline" title="Transfer not found" />
  ) : (
    <LoadState of={read}>
      {(transfer) => (
        <>
          <TransferFacts transfer={transfer} />
          {step === RECEIVE && isOurs && (
            <Banner>
              Receive transfer adds all that was sent to the stock here. If some did not arrive, receive it and then
              correct the stock with a Physical Count.
            </Banner>
          )}
          {step && !isOurs && (
            <Banner>
              It is {step.done} at {transfer[`${step.end}_store_name`] ?? 'the other outlet'}.
            </Banner>
          )}
        </>
      )}
    </LoadState>
  );

  // Both forms share the same body and buttons. Without a button, the embedded form also leaves
  // out the footer around it.
  if (!embedded)
    return (
      <Page title={title} onBack={goBack} footer={button}>
        {body}
      </Page>
    );
  return (
    <DetailPane
      header={<RecordHeading title={title} subtitle="Transfer" onDismiss={onDismiss} />}
      footer={button && <StickyFooter>{button}</StickyFooter>}
    >
      {body}
    </DetailPane>
  );
}

function TransferFacts({ transfer }: { transfer: Transfer }) {
  const { id, status, created_at, notes } = transfer;
  // The preview is asked for only while the transfer is shipped; in other states null is passed in
  // place of the request.
  const preview = useCloudQuery(receivePreviewQuery, status === 'shipped' ? { id } : null).data;
  const stacks = usePackagingStacks(transfer.items.map((item) => item.product_id));

  // Works out the stock of a product after receiving. The same product may stand on several lines,
  // so their changes are summed onto the first line's starting quantity: 10 before, with lines of
  // 4 and 6, gives 20. Adding up the starting quantities as well would count the stock twice.
  function onReceiving(productId: string): string | undefined {
    const lines = preview?.items.filter(({ product_id }) => product_id === productId) ?? [];
    const before = lines[0]?.quantity_before;
    // Compared with undefined because 0 is a valid start: a product with none on the floor still
    // gets its expected stock.
    if (before === undefined) return undefined;
    const after = toBaseQuantity(before + sumBy(lines, (line) => line.quantity_change), 1);
    return stacks.shortLabel(productId, after);
  }

  // Items of the same product on separate lines each carry the same total after receiving, not the
  // share of their line.
  return (
    <>
      <Card>
        <KeyValueList
          items={[
            {
              label: 'Status',
              value: <StatusBadge showDot label={transferStatusLabel(status)} tone={shipmentTone(status)} />,
            },
            { label: 'From', value: dotted(transfer.source_store_name, transfer.source_location_name) },
            { label: 'To', value: dotted(transfer.destination_store_name, transfer.destination_location_name) },
            { label: 'Created', value: created_at && formatStoreDateTime(created_at) },
            { label: 'Notes', value: notes },
          ]}
        />
      </Card>
      <ShipmentItems items={transfer.items.map((item) => ({ ...item, onReceiving: onReceiving(item.product_id) }))} />
    </>
  );
}
