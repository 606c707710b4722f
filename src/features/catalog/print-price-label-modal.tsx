/*
 * Prints price labels for a list of products from a sheet that stays open until the job is taken.
 * Each product becomes one label carrying the store's name and currency, and `print` hands them
 * all to the send function it is given. The result then leads to printer setup, an error in the
 * sheet, or a finished job, which calls `onPrinted` before `onClose`.
 */
import { useState } from 'react';
import { PrinterStatusBadge } from '#features/printing/status/status-badge.tsx';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { prefersDigitalReceiptDelivery } from '#services/printing/capabilities.ts';
import { labelPrinterChoice, printLabelsByDialog, printPriceLabels } from '#services/printing/label-print-service.ts';
import { requestPrinterSetup } from '#services/printing/setup-prompt.ts';
import {
  Banner,
  Button,
  KeyValueList,
  NumberField,
  Row,
  SelectField,
  Sheet,
  Stack,
  showInfoToast,
  showSuccessToast,
  Text,
  useAction,
} from '#ui/index.ts';

const MOST_COPIES = 99;

interface PrintPriceLabelModalProps {
  visible: boolean;
  products: readonly { id: string; name: string; price_cents: number; sku?: string | null; barcode?: string | null }[];
  storeName?: string | null;
  currencyCode: string;
  onClose(): void;
  onPrinted?(): void;
}

/**
 * The sheet is mounted only while visible, so each opening starts again with one copy, no error
 * and no chosen printer.
 */
export const PrintPriceLabelModal = (props: PrintPriceLabelModalProps) => props.visible && <LabelSheet {...props} />;

function LabelSheet({ products, storeName, currencyCode, onClose, onPrinted }: PrintPriceLabelModalProps) {
  const [copies, setCopies] = useState<number | null>(1);
  const [failure, setFailure] = useState<string | null>(null);
  // 1 and 99 pass; null, 0 and 100 do not. A failing count shows the error at the field, and
  // `print` returns before anything is sent.
  const isCountable = copies !== null && copies >= 1 && copies <= MOST_COPIES;
  const hasOnlyDialog = prefersDigitalReceiptDelivery();
  const printers = labelPrinterChoice();
  // Undefined until someone picks. The field then shows the service's own choice, while the print
  // call gets undefined.
  const [printerId, setPrinterId] = useState<string>();

  // Takes the send function as an argument, so that the printer and the dialog share one path for
  // labels, errors and closing.
  const print = useAction(async (send: typeof printPriceLabels): Promise<void> => {
    if (!isCountable) return;
    const labels = products.map(({ id: productId, price_cents: priceCents, name, sku, barcode }) => {
      return { productId, priceCents, name, sku, barcode, storeName, currencyCode };
    });
    setFailure(null);
    try {
      const result = await send(labels, { copies, printerId });
      // Not treated as a failure: setup gets two ways to go on, the printer again or the dialog.
      // Both run `print` anew, and this sheet stays open meanwhile.
      if (result.needsPrinterSetup) return requestPrinterSetup(onPrinter, () => print.run(printLabelsByDialog));
      // A queued job may come without success and still counts as taken, so only a result with
      // neither is an error. Throwing here brings it to the same banner as a rejected call.
      if (!result.success && !result.queued) throw new UserError(result.error);
      if (result.queued) showInfoToast('The labels will print when the printer is back.');
      else if (result.mode === 'thermal') showSuccessToast('Labels sent to the printer.');
      onPrinted?.();
      onClose();
    } catch (error) {
      setFailure(errorMessage(error, 'The labels could not be printed.'));
    }
  });
  // `print` names this function before it is declared. That works because the body of `print` runs
  // on a submit, after the render has set both.
  const onPrinter = (): Promise<unknown> => print.run(printPriceLabels);

  return (
    <Sheet
      visible
      title="Print price labels"
      subtitle={counted(products.length, 'product')}
      busy={print.busy}
      onClose={onClose}
      onSubmit={onPrinter}
      footer={<Button type="submit" icon="print-outline" title="Print" loading={print.busy} />}
    >
      <Stack>
        {failure && <Banner tone="danger">{failure}</Banner>}
        {hasOnlyDialog ? (
          <Text as="p" tone="muted">
            Choose the number of copies in the print dialog.
          </Text>
        ) : (
          <>
            {printers.options.length > 1 ? (
              <SelectField
                label="Printer"
                options={printers.options}
                value={printerId ?? printers.printerId}
                onChange={setPrinterId}
              />
            ) : (
              <Row>
                <PrinterStatusBadge />
              </Row>
            )}
            <NumberField
              label="Copies of each"
              error={isCountable ? null : `Enter 1 to ${MOST_COPIES}`}
              value={copies}
              onChange={setCopies}
            />
          </>
        )}
        <KeyValueList
          items={products.map(({ name, price_cents }) => ({
            label: name,
            value: formatCurrency(price_cents, currencyCode),
          }))}
        />
      </Stack>
    </Sheet>
  );
}
