/*
 * Switches between two views: the form for a delivery and the receipt of the one just saved. The
 * form's data and its saving live in useReceive, and this code wires them to the fields, the line
 * cards and the footer. After a successful save the hook blanks the kept paper and hands over the
 * receipt, which replaces the form until the user starts a new receive or comes back to the
 * screen. Permission decides whether the lines can be edited and saved, and a separate permission
 * decides whether costs and totals appear.
 */
import { useMemo, useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { addSupplier } from '#features/warehouse/create-links.ts';
import { NewSupplierLink } from '#features/warehouse/new-supplier-link.tsx';
import { dollarsToCents } from '#lib/money.ts';
import { errorMessage } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { byId } from '#services/bayloft/model.ts';
import {
  receiveDocBadge,
  receiveGrandTotalGhs,
  receiveLinesWithQty,
  WHOLE_PACKS_REASON,
} from '#services/bayloft/receive-lines.ts';
import type { ReceiveReceipt } from '#services/bayloft/receive-receipt.ts';
import { printReceiveStockReceipt } from '#services/bayloft/receive-slip.ts';
import {
  ALREADY_RECEIVED_REASON,
  RECEIVE_DENIED_REASON,
  RECEIVE_OFFLINE_REASON,
} from '#services/bayloft/save-receive.ts';
import { showPrintResultFeedback } from '#services/printing/feedback.ts';
import { runPrintOrOfferSetup } from '#services/printing/setup-prompt.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Button,
  FORM_SCREEN_DEFAULT_MAX_WIDTH,
  OfflineNotice,
  SearchableSelect,
  SelectField,
  StatusBadge,
  TextField,
  Total,
  useAction,
  useOnShownAgain,
  useResponsive,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { BayloftBanner, BayloftScreen } from '../kit/bayloft-screen.tsx';
import { PrimaryButton } from '../kit/controls.tsx';
import { LineSheet, RefusalNote } from '../kit/line-sheet.tsx';
import { placeOptions, productOptions, supplierOptions } from '../kit/options.ts';
import { useSuppliers } from '../use-suppliers.ts';
import { ReceiveDateField } from './receive-date-field.tsx';
import { ReceiveLineCard } from './receive-line-card.tsx';
import { ReceiveReceiptView } from './receive-receipt-view.tsx';
import { useReceive } from './use-receive.ts';

export function ReceiveScreen() {
  // Needed only for the printed slip, and undefined while no store is selected.
  const storeName = useAuthStore((state) => state.selectedStore?.name);
  // Decides which view is shown: null stands for the form. It is plain component state, unlike the
  // typed delivery, which is kept by the hook.
  const [receipt, setReceipt] = useState<ReceiveReceipt | null>(null);
  // A print result and a thrown error end in the same feedback. The error is first turned into a
  // failed result with a readable message, so the user hears of it either way.
  const print = useAction((receipt: ReceiveReceipt) =>
    runPrintOrOfferSetup(
      async () => showPrintResultFeedback(await printReceiveStockReceipt({ receipt, storeName })),
      (error) => showPrintResultFeedback({ success: false, error: errorMessage(error) }),
    ),
  );
  // Whoever comes back has the next delivery in front of them.
  useOnShownAgain(() => setReceipt(null));
  // The form is unmounted while a receipt is on view, so its refusal and other local state begin
  // afresh for the next delivery.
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

/**
 * Offered beside the refusal that asks for whole packs, as the way to receive an opened one.
 */
const receivePartPacks = () => router.push('/warehouse/stock-receive/create');

/**
 * Each change goes through the hook, whose write also clears the refusal, so a message disappears
 * as soon as the user edits anything.
 */
function Delivery({ onSaved }: { onSaved(receipt: ReceiveReceipt): void }) {
  const { products, locations: places, balances, can } = useBayloft();
  // The rest holds the loading flag, the error and the reload. The banner about missing suppliers
  // waits until loading is over, since an empty list means nothing before that, and then tells a
  // failed load, which can be tried again, from an outlet that has no suppliers.
  const { suppliers, ...supplierList } = useSuppliers();
  const { isOnline } = useNetworkStatus();
  const { isMobile } = useResponsive();
  const currency = useTillCurrency();
  // These lines already have the destination applied by the hook, whereas the updater given to
  // setLines works on the stored ones. Cards are therefore replaced and removed by key and not by
  // index, which also holds up when a new line is put on top.
  const { lines, setLines, change, save, refusal, ...delivery } = useReceive(suppliers, onSaved);
  const { supplierId, invoiceRef, date, placeId } = delivery;
  // One list of options serves all the cards and is rebuilt only when products or balances change,
  // not on each keystroke.
  const catalog = useMemo(() => productOptions(products, balances), [products, balances]);
  // May be null, and is passed on as null instead of being converted, so that an unknown total is
  // not shown as zero.
  const total = receiveGrandTotalGhs(lines, products);
  // Without it the lines are closed, the save button is disabled and a banner gives the reason.
  // The offline and supplier notices are then left out, as they would not help this user.
  const allowed = can('warehouse', 'update');
  // Without it the footer has just the line count and the cost column loses its heading. The cards
  // ask for the same permission themselves.
  const seesCost = useSeesCost();
  const lineCount = `Lines ${receiveLinesWithQty(lines, products).length}`;

  // Used for the way out of a refusal and of the supplier banner. Which button a refusal gets
  // depends on its text being exactly one of the shared reason constants; any other refusal is
  // shown without a button.
  const smallButton = (title: string, onPress: () => void) => (
    <Button size="sm" variant="secondary" title={title} onPress={onPress} />
  );

  return (
    <BayloftScreen
      maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}
      headerActionsEnd={isMobile ? undefined : <StatusBadge label={receiveDocBadge(invoiceRef)} />}
      footer={
        <>
          <RefusalNote
            reason={refusal}
            onDismiss={() => delivery.setRefusal(null)}
            action={
              (refusal === ALREADY_RECEIVED_REASON && smallButton('New receive', delivery.startAnew)) ||
              (refusal === WHOLE_PACKS_REASON && smallButton('Receive part packs', receivePartPacks))
            }
          />
          {seesCost ? (
            <Total
              label="Total inward value"
              note={lineCount}
              cents={total === null ? null : dollarsToCents(total)}
              currency={currency}
            />
          ) : (
            <p className="muted" style={{ flex: 'none' }}>
              {lineCount}
            </p>
          )}
          <PrimaryButton
            label="Accept Delivery & Stock In"
            needsNetwork
            disabled={!allowed}
            loading={save.busy}
            onPress={save.run}
          />
        </>
      }
    >
      {!allowed && <BayloftBanner message={RECEIVE_DENIED_REASON} />}
      {allowed && <OfflineNotice>{RECEIVE_OFFLINE_REASON}</OfflineNotice>}
      {allowed && isOnline && !supplierList.loading && suppliers.length === 0 && (
        <BayloftBanner
          message={
            supplierList.error
              ? `Could not load the suppliers. ${errorMessage(supplierList.error, '')}`.trim()
              : 'No suppliers assigned to this outlet'
          }
          action={
            supplierList.error
              ? smallButton('Try again', supplierList.reload)
              : smallButton('Add supplier', addSupplier)
          }
        />
      )}
      <LineSheet
        heading="Shipment Inventory Items"
        columns={['Product', 'Recv', seesCost ? 'Cost' : '']}
        busy={save.busy}
        closed={!allowed}
        onAdd={delivery.add}
        header={
          <>
            <SelectField
              label="Supplier"
              hint={allowed && <NewSupplierLink onAdded={(supplierId) => change({ supplierId })} />}
              options={supplierOptions(suppliers)}
              value={supplierId}
              onChange={(supplierId) => change({ supplierId })}
            />
            <TextField
              data-wants-codes
              label="Delivery Waybill"
              selectOnFocus
              value={invoiceRef}
              onChange={(invoiceRef) => change({ invoiceRef })}
            />
            <SearchableSelect
              label="Destination"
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
            line={line}
            index={index}
            catalog={catalog}
            onChange={(next) => setLines((lines) => lines.map((each) => (each.key === line.key ? next : each)))}
            onRemove={() => setLines((lines) => lines.filter(({ key }) => key !== line.key))}
          />
        ))}
      </LineSheet>
    </BayloftScreen>
  );
}
