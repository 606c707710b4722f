/*
 * Leads the user from a choice of connection to a printer that is tested and in use. Which step
 * shows is derived on each render from two states, the chosen method and the paired printer, and a
 * printer wins over a method. The steps connect through the shared `pair`, which ends either in a
 * printer or in a notice. The test step then calls `complete`, which settles the default printer
 * and the waiting queue before the caller is told.
 */
import { useState } from 'react';
import { confirm } from '#platform/alerts.ts';
import { printerAdvice } from '#services/printing/advice.ts';
import { getPlatformPrintCapabilities, methodDescription, methodLabel } from '#services/printing/capabilities.ts';
import { lostPrinterLike, mergeIntoKnown, NoPrinterChosenError } from '#services/printing/pairing/connect-step.ts';
import { enhancedPrinterService as service } from '#services/printing/printer-service.ts';
import { transportOf } from '#services/printing/transports/open-link.ts';
import type { Printer } from '#services/printing/types.ts';
import { Banner, Button, Icon, ListRow, Sheet, Stack, Text, useAction } from '#ui/index.ts';
import styles from '../printing.module.css';
import { NetworkStep } from './network-step.tsx';
import type { Pairing } from './pairing.ts';
import { SystemStep } from './system-step.tsx';
import { TestStep } from './test-step.tsx';
import { UsbStep } from './usb-step.tsx';

interface PrinterSetupWizardProps {
  visible: boolean;
  /** One that is added already: the set-up begins at its address, or at its test page where it has none. */
  printer?: Printer;
  onCancel(): void;
  onComplete(): void;
  onUseDialog?(): void;
}

/**
 * The order here is the order of the list on screen. Each id is also looked up in the platform's
 * `methods`, so a row shows only where that entry is truthy.
 */
const METHODS = [
  ['usb_serial', 'hardware-chip-outline'],
  ['wifi_tcp', 'wifi'],
  ['bluetooth_ble', 'bluetooth'],
  ['bluetooth_spp', 'link-outline'],
  ['desktop_host_system', 'desktop-outline'],
] as const;

type Method = (typeof METHODS)[number][0];

/** One in the network, or an office printer, may be there for labels: the receipts stay where they are. */
const TAKES_OVER: readonly Method[] = ['usb_serial', 'bluetooth_ble', 'bluetooth_spp'];

/**
 * Returns the arguments of `confirm` as a tuple, which `complete` spreads into the call.
 */
const isItMoved = ({ name, address }: Printer): Parameters<typeof confirm> => [
  `Is this “${name}”?`,
  `“${name}” no longer answers at ${address}. If this is it at a new address, it keeps its settings, its cash drawer and its waiting receipts.`,
  { confirmText: 'Yes, the same printer', cancelText: 'No, another one' },
];

/**
 * The open wizard is mounted only while visible, so each opening starts with fresh state instead
 * of the method or error of the last one.
 */
export const PrinterSetupWizard = (props: PrinterSetupWizardProps) =>
  props.visible ? <OpenWizard {...props} /> : null;

function OpenWizard({ printer: known, onCancel, onComplete, onUseDialog }: PrinterSetupWizardProps) {
  // Three ways in: a known printer on wifi starts at the network step with no printer set, another
  // known printer goes straight to the test step, and without a known printer the list of methods
  // comes first.
  const hasAddress = known !== undefined && transportOf(known) === 'wifi';
  const [method, setMethod] = useState<Method | null>(hasAddress ? 'wifi_tcp' : null);
  const [printer, setPrinter] = useState(hasAddress ? null : (known ?? null));
  const [problem, setProblem] = useState<string | null>(null);
  const [noneChosen, setNoneChosen] = useState(false);

  const { run: pair, busy } = useAction(async (connect: () => Promise<Printer | null>) => {
    setProblem(null);
    setNoneChosen(false);
    try {
      // Inside the try, so that a service that fails to start gives the same kind of notice as a
      // failed connection.
      service.initialize();
      const paired = await connect();
      if (paired) setPrinter(paired);
      else setProblem('No printer was selected. Turn the printer on, then choose it from the list.');
    } catch (error) {
      // Kept apart from the text, so that a step can tell "nothing was picked" from other
      // failures.
      setNoneChosen(error instanceof NoPrinterChosenError);
      setProblem(printerAdvice(error));
    }
  });

  // The two Bluetooth methods have no step of their own: pairing starts at once and the list stays
  // up with "Connecting…" as its subtitle. For the others, setting the method is enough to bring
  // up their step; null leads back to the list.
  function choose(next: Method | null): void {
    setProblem(null);
    setMethod(next);
    if (next === 'bluetooth_ble') void pair(() => service.pairBluetoothPrinter({ isDefault: false }));
    else if (next === 'bluetooth_spp')
      void pair(() => service.pairUsbSerialPrinter({ usbOnly: false, isDefault: false }));
  }

  const { run: complete } = useAction(async () => {
    // A printer that was passed in is not compared with lost ones; the question is for newly
    // paired printers only.
    const lost = printer && !known && lostPrinterLike(printer);
    if (lost && (await confirm(...isItMoved(lost)))) await mergeIntoKnown(lost, printer);
    // Only now: a set-up that is given up must not take the receipts away from a printer that works.
    if (printer && method && TAKES_OVER.includes(method)) service.setDefaultPrinter(printer.id);
    // Not awaited, so the wizard closes without waiting for the queue to be worked through.
    void service.processQueue();
    onComplete();
  });

  // Compared by reference: `printsAtOnce` is false only while the very object passed in as
  // `printer` is shown, and true for one that `pair` has delivered.
  if (printer)
    return <TestStep printer={printer} printsAtOnce={printer !== known} onClose={onCancel} onDone={complete} />;

  const notice = problem && <Banner tone="danger">{problem}</Banner>;
  const pairing: Pairing = { pair, busy, notice, noneChosen, onBack: () => choose(null), onClose: onCancel };
  if (method === 'usb_serial') return <UsbStep {...pairing} />;
  if (method === 'wifi_tcp') return <NetworkStep {...pairing} known={known} />;
  if (method === 'desktop_host_system') return <SystemStep {...pairing} />;

  const { methods, notices } = getPlatformPrintCapabilities();
  return (
    <Sheet
      visible
      title="Set up a printer"
      subtitle={busy ? 'Connecting…' : 'How is it connected?'}
      onClose={onCancel}
      footer={
        onUseDialog && (
          <Button variant="secondary" fullWidth title="Use the print dialog instead" onPress={onUseDialog} />
        )
      }
    >
      <Stack gap="sm">
        {notice}
        {METHODS.filter(([id]) => methods[id]).map(([id, icon]) => (
          <ListRow
            key={id}
            variant="card"
            leading={<Icon name={icon} size={22} />}
            title={methodLabel(id)}
            subtitle={methodDescription(id)}
            className={styles.method}
            showChevron
            onPress={() => choose(id)}
          />
        ))}
        {notices.map((text) => (
          <Text key={text} as="p" variant="xs" tone="muted">
            {text}
          </Text>
        ))}
      </Stack>
    </Sheet>
  );
}
