/*
 * Shows one ticket's receipt as text in a sheet and prints it on request. A single query loads the
 * sale and then its preview text, and the Print button passes on that same loaded sale. Changing
 * the ticket runs the query again.
 */
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { previewSaleReceipt } from '#services/printing/sale-receipt.ts';
import { loadHistoryReceipt, printTicketReceipt } from '#services/reports/orders/ticket-receipts.ts';
import { referenceOf } from '#services/reports/orders/ticket-words.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import { Button, LoadState, Sheet, useAction } from '#ui/index.ts';
import styles from './order-report.module.css';

async function load(ticket: OrderTicket, db?: LocalDb) {
  // The sale has to be there first, since the preview is made from it. It is returned beside the
  // text because printing takes the sale, not the text.
  const sale = await loadHistoryReceipt(ticket, db);
  return { sale, text: await previewSaleReceipt(sale, db) };
}

/** The slip as it will come out of the printer. */
export function ReceiptPreview({ ticket, onClose }: { ticket: OrderTicket; onClose(): void }) {
  const receipt = useLocalQuery((db) => load(ticket, db), [ticket]);
  // A run before the sale has loaded does nothing; the button is disabled for that time too.
  const print = useAction(() => receipt.data && printTicketReceipt(receipt.data.sale));
  const footer = (
    <>
      <Button title="Close" variant="secondary" onPress={onClose} />
      <Button
        title="Print"
        icon="print-outline"
        disabled={!receipt.data}
        loading={print.busy}
        onPress={() => print.run()}
      />
    </>
  );
  return (
    <Sheet visible title="Receipt" subtitle={referenceOf(ticket)} width={460} footer={footer} onClose={onClose}>
      <LoadState of={receipt}>{({ text }) => <pre className={styles.slip}>{text.trimEnd()}</pre>}</LoadState>
    </Sheet>
  );
}
