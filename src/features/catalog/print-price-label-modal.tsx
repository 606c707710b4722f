import { useState } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { printPriceLabels } from '#services/printing/label-print-service.ts';
import { Banner, Button, KeyValueList, NumberField, Sheet, Stack, showSuccessToast, useAction } from '#ui/index.ts';

const MOST_COPIES = 99;

interface PrintPriceLabelModalProps {
  visible: boolean;
  products: readonly { id: string; name: string; price_cents: number; sku?: string | null; barcode?: string | null }[];
  storeName?: string | null;
  currencyCode?: string | null;
  onClose(): void;
  onPrinted?(): void;
}

export const PrintPriceLabelModal = (props: PrintPriceLabelModalProps) => props.visible && <LabelSheet {...props} />;

function LabelSheet({ products, storeName, currencyCode, onClose, onPrinted }: PrintPriceLabelModalProps) {
  const [copies, setCopies] = useState<number | null>(1);
  const [failure, setFailure] = useState<{ message: string; needsPrinter?: boolean }>();
  const isCountable = copies !== null && copies >= 1 && copies <= MOST_COPIES;

  const print = useAction(async () => {
    if (!isCountable) return;
    const labels = products.map(({ id: productId, price_cents: priceCents, name, sku, barcode }) => {
      return { productId, priceCents, name, sku, barcode, storeName, currencyCode };
    });
    try {
      const result = await printPriceLabels(labels, { copies });
      if (result.needsPrinterSetup) return setFailure({ message: 'No printer is set up yet.', needsPrinter: true });
      if (!result.success && !result.queued) throw new Error(result.error);
      if (result.queued) showSuccessToast('The labels will print when the printer is back.');
      onPrinted?.();
      onClose();
    } catch (error) {
      setFailure({ message: errorMessage(error, 'The labels could not be printed.') });
    }
  });

  function setUpPrinter(): void {
    onClose();
    router.push('/printer-settings');
  }

  return (
    <Sheet
      visible
      title="Print price labels"
      subtitle={counted(products.length, 'product')}
      busy={print.busy}
      onClose={onClose}
      onSubmit={print.run}
      footer={<Button type="submit" icon="print-outline" title="Print" disabled={!isCountable} loading={print.busy} />}
    >
      <Stack>
        {failure && (
          <Banner
            tone="danger"
            action={
              failure.needsPrinter && <Button size="sm" variant="outline" title="Set up" onPress={setUpPrinter} />
            }
          >
            {failure.message}
          </Banner>
        )}
        <NumberField
          label="Copies of each"
          hint="Without a receipt printer, choose the copies in the print dialog."
          error={isCountable ? null : `Enter 1 to ${MOST_COPIES}`}
          value={copies}
          onChange={setCopies}
        />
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
