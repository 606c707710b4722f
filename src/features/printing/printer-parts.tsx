// What the two lists of printers share.
import type { ReactNode } from 'react';
import { PAPER_SIZES } from '#platform/bridge/paper.ts';
import type { Printer } from '#services/printing/types.ts';
import { confirm, Icon, type IconName, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import styles from './printing.module.css';

/**
 * The label doubles as the id, so the value that the paper picker hands back is itself a paper
 * size and needs no lookup.
 */
export const PAPER_OPTIONS = PAPER_SIZES.map((size) => ({ id: size, label: size }));

/**
 * The first match wins, so the order counts. A built-in printer gets the phone whatever its
 * metadata says.
 */
export function printerIcon({ type, metadata }: Pick<Printer, 'type' | 'metadata'>): IconName {
  if (type === 'device') return 'phone-portrait-outline';
  // Stands before the Wi‑Fi test, so a printer reached through the desktop host keeps the plain
  // printer icon even if its type is 'wifi'.
  if (metadata?.transport === 'desktop-host-system') return 'print-outline';
  if (type === 'wifi') return 'wifi';
  // A printer of another type can still talk over Bluetooth; its connectionType tells. Whatever is
  // left, such as a cabled one, gets the plain printer.
  return type === 'bluetooth' || metadata?.connectionType === 'bluetooth_spp' ? 'bluetooth' : 'print-outline';
}

/**
 * Resolves to the user's answer and removes nothing itself; the caller must stop on false.
 */
export const confirmRemoval = ({ name }: Printer): Promise<boolean> =>
  confirm('Remove Printer', `Are you sure you want to remove "${name}"?`, { confirmText: 'Remove', destructive: true });

interface PrinterHeadingProps {
  printer: Printer;
  /**
   * Left out, the data-connected attribute is not written at all, whereas false is written as
   * "false".
   */
  connected?: boolean;
  trailing?: ReactNode;
  children: ReactNode;
}

export function PrinterHeading({ printer, connected, trailing, children }: PrinterHeadingProps) {
  return (
    <Row gap="md" align="flex-start">
      <span className={styles.picture} data-connected={connected}>
        <Icon name={printerIcon(printer)} size={22} />
      </span>
      <Stack gap={4} grow className={styles.words}>
        <Row wrap gap="sm">
          <Text as="h2" weight="bold" tone="strong" className={styles.name}>
            {printer.name}
          </Text>
          {printer.isDefault && <StatusBadge label="DEFAULT" tone="primary" />}
        </Row>
        {children}
      </Stack>
      {trailing}
    </Row>
  );
}
