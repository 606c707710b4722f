/*
 * Shows a saved receive as a finished receipt, with a summary on top, one row per line, and
 * buttons to print it or to start the next one. It computes no amounts: quantities and totals
 * arrive as ready labels, and the grand total is left out when the receipt has none. Printing and
 * moving on are left to the owner through callbacks.
 */
import { PageName } from '#features/shell/page-name.tsx';
import { dotted } from '#lib/values.ts';
import type { ReceiveReceipt } from '#services/bayloft/receive-receipt.ts';
import { Button, FORM_SCREEN_DEFAULT_MAX_WIDTH } from '#ui/index.ts';
import { BayloftScreen } from '../kit/bayloft-screen.tsx';
import styles from './receive-receipt-view.module.css';

interface ReceiptViewProps {
  receipt: ReceiveReceipt;
  /**
   * Changes the button's title and marks it disabled for assistive technology; the receipt itself
   * stays on view.
   */
  printing: boolean;
  onPrint(): void;
  onNewReceive(): void;
}

export function ReceiveReceiptView({ receipt, printing, onPrint, onNewReceive }: ReceiptViewProps) {
  // The summary names the supplier of the first line only, while each row below names its own. A
  // receipt without lines simply yields no supplier here.
  const about = [`Invoice ${receipt.invoiceRef}`, receipt.when, receipt.actor, receipt.lines[0]?.supplierName];
  return (
    <BayloftScreen
      title="Goods received"
      maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}
      footer={
        <>
          <Button
            variant="outline"
            icon="print-outline"
            title={printing ? 'Printing…' : 'Print receipt'}
            aria-disabled={printing}
            onPress={onPrint}
          />
          <Button title="New receive" onPress={onNewReceive} />
        </>
      }
    >
      <div className={styles.receipt}>
        <p className="muted">{dotted(...about)}</p>
        <ul>
          {receipt.lines.map((line, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a receipt never changes, and may name a product twice
            <li key={index}>
              <span>
                <b>{line.productName}</b>
                <span>{line.qtyLabel}</span>
                <small>
                  {line.placeName} · {line.supplierName}
                </small>
              </span>
              <b className="num">{line.totalLabel}</b>
            </li>
          ))}
        </ul>
        {receipt.grandTotalLabel !== undefined && (
          <p className={styles.total}>
            Grand total <b className="num">{receipt.grandTotalLabel}</b>
          </p>
        )}
      </div>
      <p className="muted">
        This receive is in <PageName of="/bayloft/movements" /> for this outlet.
      </p>
    </BayloftScreen>
  );
}
