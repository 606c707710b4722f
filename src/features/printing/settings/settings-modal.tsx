/*
 * Edits the name, paper width and print scale of one printer in a sheet. The fields start from the
 * printer and live in local state, so closing the sheet drops the changes and saving hands them to
 * the parent in one call. The outer component decides whether there is a sheet at all; the inner
 * one holds the state.
 */
import { useState } from 'react';
import { clamp } from '#lib/values.ts';
import { paperOf } from '#services/printing/escpos/paper.ts';
import type { Printer } from '#services/printing/types.ts';
import { Button, Row, Segmented, Sheet, Stack, Stepper, Text, TextField } from '#ui/index.ts';
import { PAPER_OPTIONS } from '../printer-parts.tsx';

interface PrinterSettingsModalProps {
  visible: boolean;
  printer: Printer | null;
  onClose(): void;
  onSave(printerId: string, changes: Pick<Printer, 'name' | 'scaleFactor' | 'paperSize' | 'paperChosen'>): unknown;
}

/**
 * Bounds of the scale, used both to disable the stepper's buttons and to clamp the result. A step
 * works in whole tenths: from 1.2 with a step of 1, round(12 + 1) / 10 gives 1.3. Adding 0.1 over
 * and over would let rounding errors pile up.
 */
const LEAST = 0.5;
const MOST = 2;

/**
 * The key makes React build a fresh sheet for another printer. Without it the state below would
 * keep the former printer's name, paper and scale.
 */
export const PrinterSettingsModal = ({ visible, printer, ...rest }: PrinterSettingsModalProps) =>
  visible && printer ? <SettingsSheet key={printer.id} printer={printer} {...rest} /> : null;

function SettingsSheet({
  printer,
  onClose,
  onSave,
}: Pick<PrinterSettingsModalProps, 'onClose' | 'onSave'> & { printer: Printer }) {
  const [scaleFactor, setScaleFactor] = useState(printer.scaleFactor ?? 1);
  // Starts from paperOf, not from the stored field, so the picker agrees with the paper shown on
  // the printer's card.
  const [paperSize, setPaperSize] = useState(paperOf(printer));
  const [typedName, setTypedName] = useState(printer.name);
  // An empty or blank name falls back to the present one, so a printer cannot be saved without a
  // name here.
  const name = typedName.trim() || printer.name;
  // A choice once made stays made. Otherwise the picked width is compared with what paperOf gives
  // under the new name: if they are equal nothing counts as chosen, and if they differ the user's
  // pick is recorded as a choice.
  function save(): void {
    // As long as nobody has chosen, the name tells the paper.
    const paperChosen = printer.paperChosen || paperSize !== paperOf({ ...printer, name });
    onSave(printer.id, { name, scaleFactor, paperSize, paperChosen });
    onClose();
  }
  return (
    <Sheet
      visible
      title="Printer Settings"
      subtitle={printer.name}
      onClose={onClose}
      footer={<Button fullWidth title="Save Settings" onPress={save} />}
    >
      <Stack gap="sm">
        {printer.metadata?.transport !== 'desktop-host-system' && (
          <TextField label="Printer name" maxLength={60} value={typedName} onChange={setTypedName} />
        )}
        <Text as="h3" weight="bold" tone="strong">
          Paper width
        </Text>
        <Segmented
          fullWidth
          label="Paper width"
          options={PAPER_OPTIONS}
          value={paperSize}
          onChange={(id) => setPaperSize(id)}
        />
        <Text as="h3" weight="bold" tone="strong">
          Print Scaling
        </Text>
        <Text as="p" tone="muted">
          Adjust the vertical length of the receipt. Increase if lines are overlapping, decrease if too spaced out.
        </Text>
        <Row justify="center" padding="sm">
          <Stepper
            name="print scaling"
            value={`${scaleFactor.toFixed(1)}x`}
            canDecrease={scaleFactor > LEAST}
            canIncrease={scaleFactor < MOST}
            onStep={(by) => setScaleFactor((now) => clamp(Math.round(now * 10 + by) / 10, LEAST, MOST))}
          />
        </Row>
      </Stack>
    </Sheet>
  );
}
