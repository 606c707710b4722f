import { connectNetworkPrinter } from '#services/printing/pairing/connect-step.ts';
import { Button, Sheet, Stack, useForm } from '#ui/index.ts';
import { NetworkPrinter, NetworkPrinterFields, newNetworkPrinter } from '../network-printer.tsx';
import type { Pairing } from './pairing.ts';

export function NetworkStep({ pair, busy, notice, onBack, onClose }: Pairing) {
  const form = useForm({
    initial: newNetworkPrinter(),
    schema: NetworkPrinter,
    onSubmit: (printer) => pair(() => connectNetworkPrinter(printer)),
  });
  const footer = (
    <>
      <Button variant="secondary" title="Back" disabled={busy} onPress={onBack} />
      <Button type="submit" title="Connect" loading={busy} />
    </>
  );
  return (
    <Sheet visible title="Wi‑Fi / Network" busy={busy} onClose={onClose} onSubmit={form.submit} footer={footer}>
      <Stack gap="md">
        {notice}
        <NetworkPrinterFields form={form} />
      </Stack>
    </Sheet>
  );
}
