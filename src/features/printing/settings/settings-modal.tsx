import { useState } from 'react';
import { clamp } from '#lib/values.ts';
import type { Printer } from '#services/printing/types.ts';
import { Button, Row, Sheet, Stack, Stepper, Text } from '#ui/index.ts';

interface PrinterSettingsModalProps {
  visible: boolean;
  printer: Printer | null;
  onClose(): void;
  onSave(printerId: string, changes: Pick<Printer, 'scaleFactor'>): unknown;
}

const LEAST = 0.5;
const MOST = 2;

export const PrinterSettingsModal = ({ visible, printer, ...rest }: PrinterSettingsModalProps) =>
  visible && printer ? <ScalingSheet key={printer.id} printer={printer} {...rest} /> : null;

function ScalingSheet({
  printer,
  onClose,
  onSave,
}: Pick<PrinterSettingsModalProps, 'onClose' | 'onSave'> & { printer: Printer }) {
  const [scaleFactor, setScaleFactor] = useState(printer.scaleFactor ?? 1);
  function save(): void {
    onSave(printer.id, { scaleFactor });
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
