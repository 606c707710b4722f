/*
 * Manages an older printer list kept by the legacy printer service: adding, testing, removing and
 * choosing a default. The service owns the list and the screen holds a copy, so each change is
 * made in the service first and the copy is read again afterwards. Adding by any of the three
 * routes, and removing, goes through change, which also reports the outcome. Bluetooth printers
 * come from the browser's device chooser, while the other two kinds come from the sheets in the
 * forms module.
 */
import { useState } from 'react';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { router } from '#platform/navigation.ts';
import { printerAdvice } from '#services/printing/advice.ts';
import { legacyPrinterService as service } from '#services/printing/legacy/legacy-printer-service.ts';
import type { PrinterFields } from '#services/printing/printer-list.ts';
import { webBluetoothPrinter } from '#services/printing/transports/web-bluetooth.ts';
import type { Printer } from '#services/printing/types.ts';
import { Banner, Button, Card, EmptyState, Page, Row, Stack, showInfo, Text, useAction } from '#ui/index.ts';
import { confirmRemoval, PrinterHeading } from '../printer-parts.tsx';
import { DevicePrinterForm, WiFiPrinterForm } from './add-forms.tsx';

/**
 * Each pair is the message for success, then the one for failure, in the order that change unpacks
 * them. The keys are also the kinds that add accepts.
 */
const ADDED = {
  bluetooth: ['Bluetooth printer added successfully', 'Failed to add Bluetooth printer'],
  wifi: ['WiFi printer added successfully', 'Failed to add WiFi printer'],
  device: [
    'Device printer added! The native driver is still in development. This printer will work once the native module is implemented.',
    'Failed to add device printer',
  ],
} as const;

/**
 * Worded for the printer card, keyed by the detectionConfidence in a printer's metadata.
 */
const CONFIDENCE = { high: 'High confidence match', medium: 'Likely match', low: 'Heuristic match' };

/**
 * A network printer shows its address with the port, a Bluetooth one the address alone, both
 * followed by the paper. A built-in printer named Front with the generic driver gives "Front",
 * "Generic • 58mm paper" and "Likely match". Lines also serve as React keys on the card, so they
 * should differ within one printer.
 */
function linesOf({ type, address, port, paperSize, metadata }: Printer): string[] {
  const paper = `${paperSize} paper`;
  if (type !== 'device') return [type === 'wifi' ? `${address}:${port}` : address, paper];
  const model = metadata?.model || 'Integrated device printer';
  // Metadata without a confidence is shown as the lowest one, so a match is not made to look surer
  // than it is.
  return metadata
    ? [model, `${metadata.vendor} • ${paper}`, CONFIDENCE[metadata.detectionConfidence ?? 'low']]
    : [model, paper];
}

/**
 * A test can fail in two ways: the service returns a falsy result, or it throws. Both end in a
 * dialog, so the action that runs this does not reject for a failed print.
 */
async function sendTest(printer: Printer): Promise<void> {
  try {
    if (await service.testPrinter(printer))
      showInfo('Success', 'Printer test successful! Check your printer for the test receipt.');
    else showInfo('Test Failed', 'Could not print test receipt. Please check your printer connection.');
  } catch (error) {
    showInfo('Error', errorMessage(error, 'Failed to test printer'));
  }
}

/** The older list of printers. Nothing links here. */
export function AddPrinterScreen() {
  // The getter is passed uncalled, so the service is read for the first render only. Later updates
  // must go through setPrinters.
  const [printers, setPrinters] = useState(service.getPrinters);
  const [form, setForm] = useState<'wifi' | 'device' | null>(null);
  const test = useAction(sendTest);

  // The work must finish synchronously: a returned promise is not awaited, so its rejection would
  // pass this catch by and the list would be read too early.
  function change(work: () => unknown, [done, failed]: readonly [string, string]): void {
    try {
      work();
      // The sheet closes only after the work has succeeded. When it throws, this line is skipped
      // and the typed values stay on screen for another try.
      setForm(null);
      setPrinters(service.getPrinters());
      showInfo('Success', done);
    } catch (error) {
      console.error(`[AddPrinter] ${failed}:`, error);
      showInfo('Error', failed);
    }
  }
  // Fixing the kind first gives each sheet an onAdd that takes only the printer fields, with the
  // matching messages already chosen.
  const add = (kind: keyof typeof ADDED) => (fields: PrinterFields) =>
    change(() => service.addPrinter(fields), ADDED[kind]);

  const scan = useAction(async () => {
    try {
      const device = await webBluetoothPrinter.requestPrinter();
      // No device means there is nothing to add, so the scan ends without a message.
      if (!device) return;
      const name = device.name || 'Bluetooth Printer';
      // A failure while saving is reported inside change. The catch below therefore deals with
      // trouble in the Bluetooth request, which needs different advice.
      add('bluetooth')({ name, type: 'bluetooth', address: device.id, paperSize: '58mm', enabled: true });
    } catch (error) {
      showInfo('Error', printerAdvice(error));
    }
  });

  // The list is read again because isDefault decides which cards offer "Set Default". No dialog
  // follows, as the button leaving the card shows the result.
  function makeDefault({ id }: Printer): void {
    service.setDefaultPrinter(id);
    setPrinters(service.getPrinters());
  }

  // Nothing is touched until the user confirms. The messages are given here since ADDED covers
  // only adding.
  async function remove(printer: Printer): Promise<void> {
    if (await confirmRemoval(printer))
      change(() => service.removePrinter(printer.id), ['Printer removed', 'Failed to remove printer']);
  }

  // The sheets are mounted only while their kind is chosen, so closing one discards what was typed
  // and opening it again starts from the initial values.
  return (
    <Page maxWidth={720} onBack={useSafeBackHandler()}>
      <Stack gap="md">
        <Banner
          action={
            <Button variant="secondary" size="sm" title="Printers" onPress={() => router.push('/printer-settings')} />
          }
        >
          Sales do not print on this list. Set up the receipt printer under Printers.
        </Banner>
        <Row wrap gap="sm">
          <Button
            variant="secondary"
            icon="bluetooth"
            title="Bluetooth"
            disabled={!webBluetoothPrinter.isSupported()}
            loading={scan.busy}
            onPress={scan.run}
          />
          <Button variant="secondary" icon="wifi" title="WiFi" onPress={() => setForm('wifi')} />
          <Button
            variant="secondary"
            icon="phone-portrait-outline"
            title="Built-in"
            onPress={() => setForm('device')}
          />
        </Row>
        {printers.length === 0 && <EmptyState icon="print-outline" title="No printers configured" />}
        {printers.map((printer) => (
          <Card key={printer.id}>
            <Stack gap="md">
              <PrinterHeading printer={printer}>
                {linesOf(printer).map((line) => (
                  <Text key={line} tone="muted">
                    {line}
                  </Text>
                ))}
              </PrinterHeading>
              <Row wrap gap="sm">
                <Button
                  variant="secondary"
                  size="sm"
                  title="Test"
                  disabled={test.busy}
                  onPress={() => test.run(printer)}
                />
                {!printer.isDefault && (
                  <Button variant="ghost" size="sm" title="Set Default" onPress={() => makeDefault(printer)} />
                )}
                {printer.type !== 'device' && (
                  <Button variant="dangerSoft" size="sm" title="Remove" onPress={() => remove(printer)} />
                )}
              </Row>
            </Stack>
          </Card>
        ))}
      </Stack>
      {form === 'wifi' && <WiFiPrinterForm onAdd={add('wifi')} onClose={() => setForm(null)} />}
      {form === 'device' && <DevicePrinterForm onAdd={add('device')} onClose={() => setForm(null)} />}
    </Page>
  );
}
