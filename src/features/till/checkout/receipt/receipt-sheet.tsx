/*
 * Shows a completed sale: the change or total in large figures, then its lines and sums, with
 * buttons to print and finish and a menu for corrections. The figures come from the transaction
 * record, and the fiscal block from useFiscalPrintArtifact. Done, its key, typing and a void all
 * end in the same onClose. While a correction is under way, isCorrecting switches off the sheet's
 * shortcuts and the closing on typing, so that keys go to the correction.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useFiscalPrintArtifact } from '#features/sales/fiscal/use-fiscal-print-artifact.ts';
import { formatCurrency, nonNegativeCents } from '#lib/money.ts';
import { BY_PROVIDER, CLEARS_LATER } from '#lib/trade/money/payment-methods.ts';
import { digitalReceiptPrimaryLabel, digitalReceiptSecondaryLabel } from '#services/printing/capabilities.ts';
import { saleBalanceDueCents } from '#services/sales/part-paid.ts';
import { MOMO_REVIEW } from '#services/sales/payments/online/open-charges.ts';
import { methodLabel } from '#services/sales/payments/policy/methods.ts';
import {
  buildReceiptAccountNoteLines,
  buildReceiptCustomerInfo,
  discountOfSale,
  receiptCustomerDisplayName,
  tenderOfSale,
} from '#services/sales/receipt-data.ts';
import { paymentTenderLabel } from '#services/till/checkout/tender-list.ts';
import type { CompletedSaleRecord } from '#services/till/checkout/types.ts';
import { Banner, Button, Icon, Modal, ModalTitle, Money, useReadingTime } from '#ui/index.ts';
import { later } from '#ui/later.tsx';
import { chordOf } from '../../shortcuts/bindings.ts';
import { chordFromKeyboardEvent } from '../../shortcuts/chords.ts';
import { type ShortcutOptions, useShortcut, useShortcutLabel } from '../../shortcuts/use-shortcut.ts';
import { SaleLines } from '../sale-lines.tsx';
import { useSinglePress } from '../single-press.ts';
import styles from './receipt-sheet.module.css';

const SaleMenu = later(async () => (await import('./sale-menu.tsx')).SaleMenu);
const EvatReceiptBlock = later(
  async () => (await import('#features/sales/fiscal/evat-receipt-block.tsx')).EvatReceiptBlock,
);

interface ReceiptSheetProps {
  transaction: CompletedSaleRecord;
  currency: string;
  /**
   * Shown on the print button only. Done does not depend on it, so the receipt can be closed while
   * the printer is still working.
   */
  isPrinting: boolean;
  /** This device reaches no receipt printer. */
  digitalReceiptMode: boolean;
  onClose(): void;
  onPrint(): void;
  onSharePdf(): void;
  /**
   * Offered only in digital mode, as a second button beside sharing.
   */
  onAirPrint(): void;
}

/** A double press of Enter must not close the receipt before the change due has been read. */
const READ_CHANGE_MS = 400;

/** Scanning the next customer's first item puts the receipt away, in time for the register to hear the whole code. */
function useCloseOnTyping(close: () => void): void {
  // An effect event sees the close of the latest render, so the listener is added once and still
  // respects the current isCorrecting.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // A key that types has a name of one character: "5" matches, while "Enter", "Shift" and the
    // space bar do not. With Ctrl, Meta or Alt held it is a command.
    const typing = /^\S$/.test(event.key) && !event.ctrlKey && !event.metaKey && !event.altKey;
    // These may be bound to plain characters and must reach their shortcuts instead of closing the
    // sheet. They are looked up at each key press, so a changed binding counts at once.
    const ownKeys = [chordOf('printReceipt'), chordOf('primaryContinue')];
    // A field can only belong to a dialog above the receipt, such as the printer set-up.
    if (event.target instanceof HTMLInputElement && event.target.closest('[role=dialog]')) return;
    // flushSync has the closing rendered before this handler returns, so the sheet is gone when
    // the same key press goes on to later listeners. Otherwise React could put the render off, and
    // the first character of a scanned code would still meet the open receipt.
    if (typing && !ownKeys.includes(chordFromKeyboardEvent(event))) flushSync(close);
  });
  useEffect(() => {
    // Capturing on the window comes before handlers further down the page, which could otherwise
    // stop the key first. The removal must pass the same true, or the listener would stay.
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, []);
}

function Sums({ transaction: sale, currency }: Pick<ReceiptSheetProps, 'transaction' | 'currency'>) {
  const money = (cents: number) => formatCurrency(cents, currency);
  const { amountReceived, creditApplied } = sale.metadata;
  const { discountCents, beforeCents } = discountOfSale(sale.items, sale.metadata);
  // Only a method in CLEARS_LATER gets a balance, worked out from the total, the amount received
  // and the credit applied. For the others the 0 keeps the row off the receipt.
  const toClearCents = CLEARS_LATER.includes(sale.payment_method)
    ? saleBalanceDueCents(sale.total_amount_cents, nonNegativeCents(amountReceived), nonNegativeCents(creditApplied))
    : 0;
  // Rows of 0 are left out below. With 10000 before a discount of 1000, the first two rows read
  // 10000 and -1000. With no discount the first is 0 and the second -0, which also equals 0, so
  // both disappear.
  const sums = [
    ['Before discount', discountCents && beforeCents],
    ['Discount', -discountCents],
    ['Total', sale.total_amount_cents],
    ['Tax included', sale.tax_cents],
    [BY_PROVIDER.includes(sale.payment_method) ? 'Paid' : 'Cash received', nonNegativeCents(amountReceived)],
    [`${paymentTenderLabel(sale.payment_method)}, due until it clears`, toClearCents],
  ] as const;
  return (
    <div className={styles.sums}>
      <dl>
        {sums.map(
          ([label, cents]) =>
            cents !== 0 && (
              <div key={label} data-total={label === 'Total' || undefined}>
                <dt>{label}</dt>
                <dd className="num">{money(cents)}</dd>
              </div>
            ),
        )}
      </dl>
      {buildReceiptAccountNoteLines(sale, money).map((note) => (
        <p key={note}>{note}</p>
      ))}
    </div>
  );
}

interface DoneButtonProps {
  /**
   * True when there is money to hand back, which makes the key wait.
   */
  hasChange: boolean;
  keys: ShortcutOptions;
  onPress(): void;
}

/** A part of its own, so that its reading time begins when the sheet's content is there. */
function DoneButton({ hasChange, keys, onPress }: DoneButtonProps) {
  const readingTime = useReadingTime();
  // Without change the key works at once. With change it is ignored until the reading time passes
  // READ_CHANGE_MS: a press at 250 ms does nothing, one at 450 ms closes the receipt. Clicks go
  // through useSinglePress instead.
  const pressByKey = () => (!hasChange || readingTime() > READ_CHANGE_MS) && onPress();
  useShortcut('primaryContinue', pressByKey, keys);
  return (
    <Button size="next" title="Done" keyHint={useShortcutLabel('primaryContinue')} onClick={useSinglePress(onPress)} />
  );
}

export function ReceiptSheet(props: ReceiptSheetProps) {
  const { transaction: sale, currency, isPrinting, digitalReceiptMode: digital, onClose } = props;
  const actions = useRef<HTMLDivElement>(null);
  // Serves both the menu and the paper: evatOn goes to SaleMenu, a credit note made there calls
  // reload, and view decides whether the fiscal block is drawn.
  const fiscal = useFiscalPrintArtifact(sale.id, { sale });
  const change = nonNegativeCents(sale.metadata.change);
  // Where this differs from the recorded payment method, the header names this tender instead.
  const tender = tenderOfSale(sale);
  // The button and the shortcut share this function, so the key does what the button says in
  // either mode.
  const print = digital ? props.onSharePdf : props.onPrint;
  // Change takes precedence over the total: a sale of 4500 with change of 500 leads with 500 in
  // the success tone, and with no change it leads with 4500. The label and the figure test the
  // same value and must stay in step.
  const lead = change > 0 ? 'Change' : sale.payment_method === 'cod' ? 'Order total' : 'Total';

  // Set and cleared by SaleMenu through onBusy.
  const [isCorrecting, setCorrecting] = useState(false);
  // The keys belong to whatever lies over the receipt.
  const keys = { inDialog: true, within: actions, enabled: !isCorrecting };

  useShortcut('printReceipt', print, keys);
  // During a correction the typing belongs to its dialog, so the short circuit skips onClose.
  useCloseOnTyping(() => isCorrecting || onClose());

  return (
    <Modal visible placement="sheet" className={styles.receipt} onClose={onClose}>
      <header className={styles.head}>
        <Icon name="checkmark-circle" size={48} />
        <ModalTitle>{sale.metadata.fulfillmentMode === 'deliver_later' ? 'Order booked' : 'Sale complete'}</ModalTitle>
        <p className="muted">
          {tender === sale.payment_method ? paymentTenderLabel(sale.payment_method) : methodLabel(tender)} ·{' '}
          {receiptCustomerDisplayName(buildReceiptCustomerInfo(sale))}
        </p>
        <span className="eyebrow">{lead}</span>
        <Money
          as="output"
          aria-label={lead}
          lead
          exact
          className={styles.lead}
          tone={change > 0 ? 'success' : undefined}
          cents={change || sale.total_amount_cents}
          currency={currency}
        />
        <SaleMenu
          sale={{ id: sale.id, storeId: sale.store_id }}
          currency={currency}
          evatOn={fiscal.evatOn}
          className={styles.more}
          onBusy={setCorrecting}
          onVoided={onClose}
          onCreditNote={fiscal.reload}
        />
      </header>
      <div className={styles.paper}>
        {sale.metadata.needsReview && <Banner tone="warning">{MOMO_REVIEW}</Banner>}
        <SaleLines lines={sale.items} currency={currency} className={styles.lines} />
        <Sums transaction={sale} currency={currency} />
        {fiscal.view.kind !== 'off' && <EvatReceiptBlock view={fiscal.view} />}
      </div>
      <div ref={actions} className={styles.actions}>
        <Button
          variant="secondary"
          icon={digital ? 'share-outline' : 'print-outline'}
          title={digital ? digitalReceiptPrimaryLabel() : 'Print receipt'}
          keyHint={useShortcutLabel('printReceipt')}
          loading={isPrinting}
          onPress={print}
        />
        {digital && <Button variant="secondary" title={digitalReceiptSecondaryLabel()} onPress={props.onAirPrint} />}
        <DoneButton hasChange={change > 0} keys={keys} onPress={onClose} />
      </div>
    </Modal>
  );
}
