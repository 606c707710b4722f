/*
 * Asks for the details of a network printer and connects it, for a new printer or one already
 * known. The form checks the input against its schema, and the connecting runs inside pair, which
 * the wizard supplies along with the busy flag and the notice.
 */
import { connectNetworkPrinter } from '#services/printing/pairing/connect-step.ts';
import type { Printer } from '#services/printing/types.ts';
import { Button, Sheet, Stack, useForm } from '#ui/index.ts';
import { NetworkPrinter, NetworkPrinterFields, networkPrinterForm } from '../network-printer.tsx';
import type { Pairing } from './pairing.ts';

export function NetworkStep({ known, pair, busy, notice, onBack, onClose }: Pairing & { known?: Printer }) {
  const form = useForm({
    initial: networkPrinterForm(known),
    schema: NetworkPrinter,
    // Passes a function, not a promise, so that pair decides when connecting starts. The known
    // printer goes along, so the connect step can tell a change from an addition.
    onSubmit: (printer) => pair(() => connectNetworkPrinter(printer, known)),
  });
  // A known printer was opened straight at this step, so leaving it closes the sheet; a new one
  // goes back a step.
  const footer = (
    <>
      <Button
        variant="secondary"
        title={known ? 'Cancel' : 'Back'}
        disabled={busy}
        onPress={known ? onClose : onBack}
      />
      <Button type="submit" title="Connect" loading={busy} />
    </>
  );
  return (
    <Sheet
      visible
      title="Wi‑Fi / Network"
      subtitle={known?.name}
      busy={busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={footer}
    >
      <Stack gap="md">
        {notice}
        <NetworkPrinterFields form={form} isKnown={known !== undefined} />
      </Stack>
    </Sheet>
  );
}
