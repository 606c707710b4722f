/*
 * Shows the printers of this device, the print queue and the sheets for adding, setting up,
 * switching and adjusting a printer. The list comes from usePrinter; this screen holds which sheet
 * is open and for which printer. Cards and the switcher ask for a sheet through callbacks, and the
 * sheets are drawn beside the list, so one instance serves every card.
 */
import { useState } from 'react';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { getPlatformPrintCapabilities } from '#services/printing/capabilities.ts';
import type { Printer } from '#services/printing/types.ts';
import { Banner, Button, EmptyState, Page, Stack } from '#ui/index.ts';
import { PrinterSetupWizard } from '../setup/wizard.tsx';
import { PrinterSupportCopyButton } from '../support-copy-button.tsx';
import { usePrinter } from '../use-printer.ts';
import { PrinterCard } from './printer-card.tsx';
import { QueueSection } from './queue-section.tsx';
import { PrinterSettingsModal } from './settings-modal.tsx';
import { PrinterSwitcherButton, QuickPrinterSwitcher } from './switcher.tsx';

export function PrinterSettingsScreen() {
  const { printers, updatePrinter } = usePrinter();
  // Three cases in one value: null is closed, an empty object adds a new printer, and an object
  // with a printer sets that one up again.
  const [setup, setSetup] = useState<{ printer?: Printer } | null>(null);
  // Opens the settings sheet and names its printer at once. The sheet below is passed as visible
  // all the time and draws nothing while this is null.
  const [scaling, setScaling] = useState<Printer | null>(null);
  const [switching, setSwitching] = useState(false);
  // On a platform that cannot print, a banner gives the reasons and the empty list offers no Add
  // button.
  const { digitalOnly, notices } = getPlatformPrintCapabilities();
  const add = () => setSetup({});
  // Cancelling and finishing both just close the wizard; a new printer reaches the list through
  // usePrinter.
  const endSetup = () => setSetup(null);

  // With no printers this is false, because the empty state below has an Add button of its own.
  // Switching needs a choice, so its button appears from two printers on.
  const actions = printers.length > 0 && (
    <>
      {printers.length > 1 && <PrinterSwitcherButton onPress={() => setSwitching(true)} />}
      <Button size="sm" icon="add" title="Add printer" onPress={add} />
    </>
  );
  // The switcher and the settings sheet share setScaling with the cards, so both routes lead to
  // the same settings sheet.
  return (
    <Page
      subtitle="For receipts and labels on this device"
      maxWidth={720}
      onBack={useSafeBackHandler()}
      actions={actions}
    >
      <Stack gap="group">
        {digitalOnly && <Banner>{notices.join(' ')}</Banner>}
        {printers.length === 0 ? (
          <EmptyState
            icon="print-outline"
            title="No printers configured"
            description="With a receipt printer, every sale prints by itself."
          >
            {!digitalOnly && <Button icon="add" title="Add printer" onPress={add} />}
          </EmptyState>
        ) : (
          <Stack gap="md">
            {printers.map((printer) => (
              <PrinterCard
                key={printer.id}
                printer={printer}
                onSetup={() => setSetup({ printer })}
                onSettings={() => setScaling(printer)}
              />
            ))}
          </Stack>
        )}
        <QueueSection />
        <PrinterSupportCopyButton />
      </Stack>
      <QuickPrinterSwitcher
        visible={switching}
        onClose={() => setSwitching(false)}
        onConfigurePrinter={setScaling}
        onAddPrinter={add}
      />
      <PrinterSettingsModal visible printer={scaling} onClose={() => setScaling(null)} onSave={updatePrinter} />
      <PrinterSetupWizard visible={setup !== null} printer={setup?.printer} onCancel={endSetup} onComplete={endSetup} />
    </Page>
  );
}
