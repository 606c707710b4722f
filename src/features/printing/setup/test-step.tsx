/*
 * Prints test pages and asks the user whether they can be read, since the printer itself cannot
 * tell. Each answer of "no" applies the next setting and prints again, going round the list, and
 * "yes" ends the step. A single action does the applying and the printing, for the first page, the
 * buttons and the select alike. What it leaves in outcome decides which banner and footer are
 * shown.
 */
import { useRef, useState } from 'react';
import { printerAdvice } from '#services/printing/advice.ts';
import {
  namesPaper,
  RAW_TEST_CONFIGS,
  USB_AUTO_CONFIGS,
  type UsbConfig,
} from '#services/printing/pairing/usb-configs.ts';
import { enhancedPrinterService as service } from '#services/printing/printer-service.ts';
import type { Printer } from '#services/printing/types.ts';
import { Banner, Button, SelectField, Sheet, Stack, Text, useAction, useOnShown } from '#ui/index.ts';
import { PrinterSupportCopyButton } from '../support-copy-button.tsx';

interface TestStepProps {
  printer: Printer;
  /**
   * Whether the first page prints on arrival, without a tap. Read once, when the step is first
   * drawn.
   */
  printsAtOnce: boolean;
  onClose(): void;
  onDone(): void;
}

/** Prints a test page with one setting after another, until the user can read it. */
export function TestStep({ printer, printsAtOnce, onClose, onDone }: TestStepProps) {
  const hasSpeed = printer.type === 'serial';
  // It gets a page, not commands, so none of the settings would change anything.
  const isOffice = printer.metadata?.transport === 'desktop-host-system';
  // A serial printer needs a list that also varies the speed; for the others the profile is
  // enough.
  const configs = hasSpeed ? USB_AUTO_CONFIGS : RAW_TEST_CONFIGS;
  // The speed is compared for serial printers alone. Elsewhere a matching profile is a match.
  const isInUse = ({ profileId, baudRate }: UsbConfig) =>
    profileId === printer.profileId && (!hasSpeed || baudRate === printer.metadata?.baudRate);
  // Is -1 when the printer matches no setting. The select then shows its placeholder, and "try
  // another" begins at the first one: (-1 + 1) % length is 0. From the last of 4 settings, (3 + 1)
  // % 4 also leads back to 0.
  const [at, setAt] = useState(() => configs.findIndex(isInUse));
  // Null until a page has been tried, an empty object after a run that did not throw, and a
  // problem after one that did.
  const [outcome, setOutcome] = useState<{ problem?: string } | null>(null);

  // Without an index it prints again with the settings as they are; with one it first moves the
  // printer to that setting.
  const test = useAction(async (next?: number) => {
    try {
      // An index outside the list finds no setting, and the page then prints unchanged.
      const config = next === undefined ? undefined : configs[next];
      if (config) {
        // Moves the select before the printing, so it names the setting that was tried even if the
        // page fails.
        setAt(configs.indexOf(config));
        // Only some settings are about the paper. The others keep the width that the printer had.
        const paperSize = namesPaper(config) ? config.paperSize : printer.paperSize;
        // Awaited, so the page below is printed with the new setting and not the former one.
        await service.applyUsbAutoConfig(printer.id, { ...config, paperSize });
      }
      await service.printTestPage(printer.id);
      setOutcome({});
    } catch (error) {
      // The message in the printer's status goes before the error that was thrown.
      const cause = service.getStatus(printer.id).errorMessage ?? error;
      setOutcome({ problem: printerAdvice(cause, 'Could not print test page') });
    }
  });

  // A ref, so that the debt is paid once: if the step is shown again, no second page comes out,
  // and clearing it causes no new render.
  const isOwed = useRef(printsAtOnce);
  useOnShown(() => {
    if (isOwed.current) void test.run();
    isOwed.current = false;
  });

  // The old outcome stands while the next page prints, so the question stays on screen with its
  // button loading. An office printer has no settings to go through, so its "no" prints the same
  // page again.
  const printed = outcome !== null && !outcome.problem;
  const footer = printed ? (
    <>
      <Button
        variant="secondary"
        title={isOffice ? 'No, print again' : 'No, try another'}
        loading={test.busy}
        onPress={() => test.run(isOffice ? undefined : (at + 1) % configs.length)}
      />
      <Button title="Yes, finish" disabled={test.busy} onPress={onDone} />
    </>
  ) : (
    <Button fullWidth icon="print-outline" title="Print test page" loading={test.busy} onPress={() => test.run()} />
  );
  return (
    <Sheet visible title="Test page" subtitle={printer.name} onClose={onClose} footer={footer}>
      <Stack gap="md">
        {outcome?.problem && <Banner tone="danger">{outcome.problem}</Banner>}
        {printed && (
          <Banner icon="receipt-outline" title="Did the test page print clearly?">
            {isOffice
              ? 'If nothing came out, check that the printer is on and has paper.'
              : 'If nothing came out, or only odd signs, try another setting.'}
          </Banner>
        )}
        {isOffice && !outcome && <Text tone="muted">A test page shows whether receipts reach this printer.</Text>}
        {!isOffice && (
          <SelectField
            label="Printer setting"
            placeholder="Basic"
            hint="Choosing one prints a new test page."
            options={configs}
            value={configs[at]?.id ?? null}
            disabled={test.busy}
            onChange={(id) => test.run(configs.findIndex((config) => config.id === id))}
          />
        )}
        {outcome?.problem && <PrinterSupportCopyButton variant="compact" />}
      </Stack>
    </Sheet>
  );
}
