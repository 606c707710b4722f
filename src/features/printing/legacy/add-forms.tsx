/*
 * Holds the two sheets in which a printer is typed in by hand, one for network printers and one
 * for printers built into the device. Each keeps its own form state, checks it on submit and
 * passes finished printer fields to onAdd. Neither sheet stores the printer or closes itself after
 * adding; the caller does both.
 */
import * as v from 'valibot';
import type { PaperSize } from '#platform/bridge/paper.ts';
import { getKnownDevicePrinterProfiles } from '#services/printing/device-profiles.ts';
import type { PrinterFields } from '#services/printing/printer-list.ts';
import { Button, Segmented, SelectField, Sheet, Stack, showInfo, TextField, useForm } from '#ui/index.ts';
import { NetworkPrinter, NetworkPrinterFields, networkPrinterForm } from '../network-printer.tsx';
import { PAPER_OPTIONS } from '../printer-parts.tsx';

interface AddFormProps {
  onAdd(printer: PrinterFields): void;
  onClose(): void;
}

/**
 * Known profiles come first and 'generic' is added last for a device that none of them fits. The
 * driver key doubles as the option id, which the submit handler uses to find the vendor again.
 */
const DRIVERS = [
  ...getKnownDevicePrinterProfiles().map(({ driverKey, vendor }) => ({ id: driverKey, label: vendor })),
  { id: 'generic', label: 'Generic' },
];

const ADD = <Button type="submit" fullWidth title="Add printer" />;

export function WiFiPrinterForm({ onAdd, onClose }: AddFormProps) {
  const form = useForm({
    initial: networkPrinterForm(),
    onSubmit(typed) {
      // Blank fields are caught here because the schema accepts an empty name.
      if (!typed.name.trim() || !typed.address.trim())
        return showInfo('Error', 'Please enter printer name and IP address');
      // Parsing trims the text and turns the port into a number, so "9100" is passed on as 9100.
      // It throws on a bad address or port, and onAdd is then not reached.
      onAdd({ ...v.parse(NetworkPrinter, typed), type: 'wifi', enabled: true });
    },
  });
  return (
    <Sheet visible title="WiFi printer" onClose={onClose} onSubmit={form.submit} footer={ADD}>
      <Stack gap="md">
        <NetworkPrinterFields form={form} />
      </Stack>
    </Sheet>
  );
}

export function DevicePrinterForm({ onAdd, onClose }: AddFormProps) {
  const form = useForm({
    initial: { name: '', driverKey: 'sunmi', paperSize: '58mm' as PaperSize },
    onSubmit({ driverKey, paperSize, ...values }) {
      const name = values.name.trim();
      if (!name) return showInfo('Error', 'Please enter a printer name');
      // The typed name also serves as the model, and the vendor is the label of the chosen driver.
      // Cash drawer support is set for the 'sunmi' driver only.
      const metadata = {
        driverKey,
        vendor: DRIVERS.find(({ id }) => id === driverKey)?.label,
        model: name,
        paperSize,
        cashDrawerSupport: driverKey === 'sunmi',
        detectionConfidence: 'medium',
        notes: 'Manually configured device printer',
      } as const;
      onAdd({ name, type: 'device', address: `device://${driverKey}`, paperSize, enabled: true, metadata });
    },
  });
  return (
    <Sheet visible title="Built-in printer" onClose={onClose} onSubmit={form.submit} footer={ADD}>
      <Stack gap="md">
        <TextField label="Printer name" autoFocus {...form.field('name')} />
        <SelectField
          label="Driver"
          options={DRIVERS}
          value={form.values.driverKey}
          onChange={(driverKey) => form.set({ driverKey })}
        />
        <Segmented
          label="Paper width"
          options={PAPER_OPTIONS}
          value={form.values.paperSize}
          onChange={(paperSize) => form.set({ paperSize })}
        />
      </Stack>
    </Sheet>
  );
}
