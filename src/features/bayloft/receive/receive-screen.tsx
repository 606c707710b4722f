import { useMemo, useState } from 'react';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { dollarsToCents } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import type { SavedStep } from '#services/bayloft/live-types.ts';
import { type BayloftProduct, byId } from '#services/bayloft/model.ts';
import {
  applyReceiveProduct,
  defaultInvoiceRef,
  firstReceiveError,
  flattenReceiveLines,
  inheritReceivePlace,
  nextReceiveLineKey,
  type ReceiveLine,
  receiveDocBadge,
  receivedAtFromDate,
  receiveGrandTotalGhs,
  receiveLineFromPrevious,
  receiveLinesWithQty,
  todayDateValue,
} from '#services/bayloft/receive-lines.ts';
import {
  buildReceiveReceiptFromLines,
  type ReceiveReceipt,
  receiveSavedMessage,
} from '#services/bayloft/receive-receipt.ts';
import { printReceiveStockReceipt } from '#services/bayloft/receive-slip.ts';
import {
  ALREADY_RECEIVED_REASON,
  RECEIVE_DENIED_REASON,
  RECEIVE_OFFLINE_REASON,
} from '#services/bayloft/save-receive.ts';
import { showPrintResultFeedback } from '#services/printing/feedback.ts';
import { runPrintOrOfferSetup } from '#services/printing/setup-prompt.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import {
  Banner,
  Button,
  FORM_SCREEN_DEFAULT_MAX_WIDTH,
  SearchableSelect,
  SelectField,
  StatusBadge,
  showSuccessToast,
  TextField,
  Total,
  useAction,
  useOnShown,
  useResponsive,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftBanner, BayloftScreen } from '../kit/bayloft-screen.tsx';
import { PrimaryButton } from '../kit/controls.tsx';
import { LineSheet, RefusalNote } from '../kit/line-sheet.tsx';
import { placeOptions, productOptions, supplierOptions } from '../kit/options.ts';
import { NotedMap, useKept } from '../use-kept.ts';
import { useSuppliers } from '../use-suppliers.ts';
import { ReceiveDateField } from './receive-date-field.tsx';
import { ReceiveLineCard } from './receive-line-card.tsx';
import { ReceiveReceiptView } from './receive-receipt-view.tsx';

interface DeliveryPaper {
  supplierId: string;
  invoiceRef?: string;
  date?: string;
  placeId?: string;
  /** The link under which the place was chosen. A newer one names another place. */
  linkedPlaceId?: string;
  typedOn?: string;
  /** The newest first. */
  lines: readonly ReceiveLine[];
  progress: [string, SavedStep][];
}

const BLANK: DeliveryPaper = { supplierId: '', lines: [], progress: [] };

export function ReceiveScreen() {
  const storeName = useAuthStore((state) => state.selectedStore?.name);
  const [receipt, setReceipt] = useState<ReceiveReceipt | null>(null);
  const print = useAction((receipt: ReceiveReceipt) =>
    runPrintOrOfferSetup(
      async () => showPrintResultFeedback(await printReceiveStockReceipt({ receipt, storeName })),
      (error) => showPrintResultFeedback({ success: false, error: errorMessage(error) }),
    ),
  );
  if (!receipt) return <Delivery onSaved={setReceipt} />;
  return (
    <ReceiveReceiptView
      receipt={receipt}
      printing={print.busy}
      onPrint={() => void print.run(receipt)}
      onNewReceive={() => setReceipt(null)}
    />
  );
}

function Delivery({ onSaved }: { onSaved(receipt: ReceiveReceipt): void }) {
  const { products, locations: places, balances, actorName, can, saveReceive } = useBayloft();
  const { suppliers, ...supplierList } = useSuppliers();
  const { isOnline } = useNetworkStatus();
  const { isMobile } = useResponsive();
  const linkedPlaceId = useRouteParams().placeId;
  const [paper, setPaper] = useKept('receive', BLANK);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Today's, also on a till that has been open since yesterday.
  const { supplierId, invoiceRef = defaultInvoiceRef(), date = todayDateValue() } = paper;
  const linkIsNews = linkedPlaceId !== undefined && linkedPlaceId !== paper.linkedPlaceId;
  // A chosen place that has gone is refused, never replaced by the floor.
  const placeId = (linkIsNews ? linkedPlaceId : paper.placeId) || places[0]?.id || '';
  const lines = inheritReceivePlace(paper.lines, placeId);

  const write = (fields: (paper: DeliveryPaper) => Partial<DeliveryPaper>) =>
    setPaper((paper) => ({ ...paper, placeId, linkedPlaceId, typedOn: todayDateValue(), ...fields(paper) }));
  const change = (fields: Partial<DeliveryPaper>) => write(() => fields);
  const setLines = (next: (lines: DeliveryPaper['lines']) => DeliveryPaper['lines']) =>
    write(({ lines }) => ({ lines: next(lines) }));
  // A supplier or a day that was chosen yesterday, and led to nothing, must not pass for today's.
  useOnShown(() => {
    if (paper.lines.length + paper.progress.length === 0 && paper.typedOn !== todayDateValue()) setPaper(BLANK);
  });

  const catalog = useMemo(() => productOptions(products, balances), [products, balances]);
  const total = receiveGrandTotalGhs(lines, products);
  const allowed = can('warehouse', 'update');

  function addLine(product?: BayloftProduct): string {
    const known = paper.lines.find(({ productId }) => productId === (product?.id ?? ''));
    if (known) return known.key;
    const line = applyReceiveProduct(receiveLineFromPrevious(paper.lines[0], nextReceiveLineKey()), product);
    setLines((lines) => [line, ...lines]);
    return line.key;
  }

  const save = useAction(async () => {
    const problem = firstReceiveError(lines, products, places, supplierId);
    setRefusal(problem);
    if (problem) return;
    const receivedAt = receivedAtFromDate(date);
    // In the order of the delivery note; the screen has the newest line on top.
    const inOrder = lines.toReversed();
    const entries = flattenReceiveLines(inOrder, products, supplierId);
    const progress = new NotedMap(paper.progress, (progress) => change({ progress }));
    const key = inOrder[0]?.key;
    const result = await saveReceive({ key, lines: entries, referenceNumber: invoiceRef, receivedAt, progress });
    if (!result.ok) return setRefusal(result.reason);

    const saved = { id: result.id, invoiceRef, receivedAt, actor: actorName, headerSupplierId: supplierId };
    const receipt = buildReceiveReceiptFromLines({ ...saved, lines: inOrder, products, places, suppliers });
    const supplierNames = receipt.lines.map(({ supplierName }) => supplierName);
    const placeNames = receipt.lines.map(({ placeName }) => placeName);
    showSuccessToast(receiveSavedMessage({ invoiceRef, supplierNames, placeNames }));
    setPaper(BLANK);
    onSaved(receipt);
  });

  function startAnew(): void {
    setPaper(BLANK);
    setRefusal(null);
  }

  const smallButton = (title: string, onPress: () => void) => (
    <Button size="sm" variant="secondary" title={title} onPress={onPress} />
  );

  return (
    <BayloftScreen
      title="Receive Stock"
      maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}
      headerActionsEnd={isMobile ? undefined : <StatusBadge label={receiveDocBadge(invoiceRef)} />}
      footer={
        <>
          <RefusalNote
            reason={refusal}
            onDismiss={() => setRefusal(null)}
            action={refusal === ALREADY_RECEIVED_REASON && smallButton('New receive', startAnew)}
          />
          {total === null ? (
            <p className="muted">
              Total inward value · Lines {receiveLinesWithQty(lines, products).length} <b>—</b>
            </p>
          ) : (
            <Total
              label="Total inward value"
              note={`Lines ${receiveLinesWithQty(lines, products).length}`}
              cents={dollarsToCents(total)}
              currency="GHS"
            />
          )}
          <PrimaryButton
            label="Accept Delivery & Stock In"
            disabled={!allowed}
            loading={save.busy}
            onPress={save.run}
          />
        </>
      }
    >
      {!allowed && <BayloftBanner message={RECEIVE_DENIED_REASON} />}
      {allowed && !isOnline && <Banner icon="cloud-offline-outline" title={RECEIVE_OFFLINE_REASON} />}
      {allowed && isOnline && !supplierList.loading && suppliers.length === 0 && (
        <BayloftBanner
          message={
            supplierList.error
              ? `Could not load the suppliers. ${RECEIVE_OFFLINE_REASON}`
              : 'No suppliers assigned to this outlet'
          }
          action={smallButton('Try again', supplierList.reload)}
        />
      )}
      <LineSheet
        heading="Shipment Inventory Items"
        columns={['Product', 'Recv', 'Cost']}
        busy={save.busy}
        closed={!allowed}
        onAdd={addLine}
        header={
          <>
            <SelectField
              label="Supplier"
              labelAt="inside"
              options={supplierOptions(suppliers)}
              value={supplierId}
              onChange={(supplierId) => change({ supplierId })}
            />
            <TextField
              label="Delivery Waybill"
              labelAt="inside"
              selectOnFocus
              value={invoiceRef}
              onChange={(invoiceRef) => change({ invoiceRef })}
            />
            <SearchableSelect
              label="Destination"
              labelAt="inside"
              searchPlaceholder="Search warehouse"
              options={placeOptions(places)}
              value={byId(places, placeId)?.id ?? null}
              onChange={(placeId) => change({ placeId })}
            />
            <ReceiveDateField label="Receiving date" value={date} onChange={(date) => change({ date })} />
          </>
        }
      >
        {lines.map((line, index) => (
          <ReceiveLineCard
            key={line.key}
            {...{ line, index, catalog }}
            onChange={(next) => setLines((lines) => lines.map((each) => (each.key === line.key ? next : each)))}
            onRemove={() => setLines((lines) => lines.filter(({ key }) => key !== line.key))}
          />
        ))}
      </LineSheet>
    </BayloftScreen>
  );
}
