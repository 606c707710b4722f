/*
 * Lets the user pick the default printer from a sheet, and offers the round button that opens it.
 * Picking a printer sets it as default, connects it where needed and then closes the sheet. Both
 * components read the same printers and connections through usePrinter, so the dot on the button
 * and the dots in the list follow the same source. Adding and configuring are passed on to the
 * parent.
 */
import { useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { nameAmong } from '#services/printing/printer-name.ts';
import type { Printer } from '#services/printing/types.ts';
import { Button, EmptyState, Icon, IconButton, ListRow, Sheet, Spinner } from '#ui/index.ts';
import { printerIcon } from '../printer-parts.tsx';
import styles from '../status/status.module.css';
import { usePrinter } from '../use-printer.ts';

interface QuickPrinterSwitcherProps {
  visible: boolean;
  onClose(): void;
  onConfigurePrinter(printer: Printer): void;
  onAddPrinter(): void;
}

/** Picks the default printer. */
export function QuickPrinterSwitcher({
  visible,
  onClose,
  onConfigurePrinter,
  onAddPrinter,
}: QuickPrinterSwitcherProps) {
  const { printers, isConnected, setDefaultPrinter, connect } = usePrinter();
  // The id of the printer being switched to, or null. Its row shows a spinner and takes no second
  // tap meanwhile.
  const [switchingId, setSwitchingId] = useState<string | null>(null);

  async function choose({ id, type, isDefault }: Printer): Promise<void> {
    // Tapping the present default changes nothing, so it does no more than close the sheet.
    if (isDefault) return onClose();
    setSwitchingId(id);
    // Closing is the last step inside the callback: if setting the default or connecting throws,
    // it is not reached and the sheet stays open.
    await attempt('[QuickPrinterSwitcher] Error switching printer:', async () => {
      // Set before connecting, so the choice does not hang on the printer being switched on.
      setDefaultPrinter(id);
      // A built-in printer needs no link, and one that is already connected is left alone. The
      // answer of connect is not looked at, so the sheet closes also when it resolves without a
      // link.
      if (type !== 'device' && !isConnected(id)) await connect(id);
      onClose();
    });
    setSwitchingId(null);
  }

  // Closes this sheet before asking for the new one, so that the two do not stand on top of each
  // other.
  function add(): void {
    onClose();
    onAddPrinter();
  }

  // The spinner is tested before the tick, because the picked printer can already be the default
  // while its link is still being made. A default printer shows the tick in place of the settings
  // button.
  function endOf(printer: Printer) {
    if (printer.id === switchingId) return <Spinner label="Switching" />;
    if (printer.isDefault) return <Icon name="checkmark" label="Default printer" />;
    return (
      <IconButton
        icon="options-outline"
        label={`Settings of ${printer.name}`}
        onPress={() => onConfigurePrinter(printer)}
      />
    );
  }

  // Past four printers the list takes the longList style; up to four it has no class.
  return (
    <Sheet
      visible={visible}
      placement="center"
      width={360}
      flush
      title="Select Printer"
      onClose={onClose}
      footer={<Button variant="secondary" fullWidth icon="add" title="Add New Printer" onPress={add} />}
    >
      {printers.length === 0 && <EmptyState icon="print-outline" title="No printers configured" />}
      <div className={printers.length > 4 ? styles.longList : undefined}>
        {printers.map((printer) => (
          <ListRow
            key={printer.id}
            leading={<Icon name={printerIcon(printer)} />}
            title={nameAmong(printers, printer)}
            subtitle={
              <>
                <i className={styles.inlineDot} data-tone={isConnected(printer.id) ? 'success' : 'warning'} />
                {isConnected(printer.id) ? 'Connected' : 'Disconnected'} · {printer.paperSize}
              </>
            }
            selected={printer.isDefault}
            trailing={endOf(printer)}
            onPress={printer.id === switchingId ? undefined : () => choose(printer)}
          />
        ))}
      </div>
    </Sheet>
  );
}

/**
 * Sides in pixels. The icon is half the side and the dot a quarter: normal gives 40, 20 and 10.
 */
const BUTTON_SIZES = { small: 32, normal: 40, large: 48 };

export function PrinterSwitcherButton({
  onPress,
  size = 'normal',
}: {
  onPress(): void;
  size?: keyof typeof BUTTON_SIZES;
}) {
  // Without a default printer the button shows the outlined icon and no dot, since there is no
  // link to report on.
  const { defaultPrinter, isConnected } = usePrinter();
  const side = BUTTON_SIZES[size];
  return (
    <IconButton
      icon={defaultPrinter ? 'print' : 'print-outline'}
      iconSize={side / 2}
      label="Select Printer"
      style={{ width: side, height: side, borderRadius: '50%' }}
      onPress={onPress}
    >
      {defaultPrinter && (
        <i
          className={styles.dot}
          style={{ width: side / 4, height: side / 4 }}
          data-tone={isConnected(defaultPrinter.id) ? 'success' : 'warning'}
        />
      )}
    </IconButton>
  );
}
