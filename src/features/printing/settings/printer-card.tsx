/*
 * Draws one printer of the settings list as a card with its place, connection, paper and actions.
 * The live status from usePrinterStatus decides the badge, the link button and the advice, while
 * the printer record decides which actions are offered. Connecting, testing and removing go
 * through printer-actions.ts, which also tells the user how it went. Setup and settings are handed
 * back to the parent, which owns those sheets.
 */
import { useOpenCashDrawerAction } from '#features/till/shortcuts/use-cash-drawer.ts';
import { printerAdvice } from '#services/printing/advice.ts';
import { paperOf } from '#services/printing/escpos/paper.ts';
import { setDefaultPrinter } from '#services/printing/printer-list.ts';
import { enhancedPrinterService } from '#services/printing/printer-service.ts';
import { transportOf } from '#services/printing/transports/open-link.ts';
import type { Printer } from '#services/printing/types.ts';
import {
  Card,
  IconButton,
  type OverflowAction,
  OverflowActionRow,
  Row,
  Stack,
  StatusBadge,
  Text,
  Tooltip,
  useAction,
} from '#ui/index.ts';
import { PrinterHeading } from '../printer-parts.tsx';
import { usePrinterStatus } from '../use-printer.ts';
import { askToRemove, sendTestPage, toggleConnection } from './printer-actions.ts';

/**
 * The transport decides, not the type alone. A network printer saved without a port shows ":9100"
 * after its address; other addresses are cut to their first 17 characters to keep the line short.
 */
function whereItIs(printer: Printer): string {
  if (printer.type === 'device') return 'Built-in Printer';
  return transportOf(printer) === 'wifi' ? `${printer.address}:${printer.port ?? 9100}` : printer.address.slice(0, 17);
}

interface PrinterCardProps {
  printer: Printer;
  onSetup(): void;
  onSettings(): void;
}

export function PrinterCard({ printer, onSetup, onSettings }: PrinterCardProps) {
  // A printer saved without a scale counts as 1, and 1 is not shown on the card. A scale of 1.5
  // adds "1.5x" after the paper.
  const { id, name, isDefault, scaleFactor = 1 } = printer;
  const status = usePrinterStatus(id);
  const link = useAction(() => toggleConnection(printer));
  const test = useAction(() => sendTestPage(printer));
  const drawer = useOpenCashDrawerAction();
  // No status yet counts as disconnected, so the card starts with the warning tone and the
  // Reconnect button until a status says otherwise.
  const connected = Boolean(status?.isOnline);
  const builtIn = printer.type === 'device';

  // An action that does not apply leaves false in its place, and the filter at the row below drops
  // it. The drawer needs both: that this user's action can open one, and that this printer has
  // one.
  const actions: (OverflowAction | false)[] = [
    { id: 'setup', label: 'Setup', icon: 'construct-outline', onPress: onSetup },
    { id: 'settings', label: 'Settings', icon: 'options-outline', onPress: onSettings },
    { id: 'test', label: 'Test', icon: 'receipt-outline', busy: test.busy, onPress: test.run },
    drawer.canOpen &&
      enhancedPrinterService.hasCashDrawer(printer) && {
        id: 'drawer',
        label: 'Drawer',
        icon: 'cash-outline',
        busy: drawer.busy,
        onPress: () => drawer.openDrawer(id),
      },
    !isDefault && {
      id: 'default',
      label: 'Set Default',
      icon: 'star-outline',
      tone: 'warning',
      // Offered just on printers that are not the default, so there is no way here to leave the
      // shop with no default by toggling it off.
      onPress: () => setDefaultPrinter(id),
    },
    !builtIn && {
      id: 'remove',
      label: 'Remove',
      icon: 'trash-outline',
      tone: 'danger',
      // Asks before it removes. The built-in printer does not get this action.
      onPress: () => askToRemove(printer),
    },
  ];
  const linkWord = connected ? 'Disconnect' : 'Reconnect';
  // A built-in printer has no link to make or break, so this is false and the heading shows
  // nothing at its end. The name is part of the label because several cards carry the same button.
  const linkButton = !builtIn && (
    <Tooltip text={linkWord}>
      <IconButton
        variant="framed"
        icon={connected ? 'link' : 'unlink'}
        label={`${linkWord} ${name}`}
        loading={link.busy}
        onPress={link.run}
      />
    </Tooltip>
  );

  // The two warnings depend on being disconnected, so an old error message in the status is not
  // shown once the printer is online again.
  return (
    <Card>
      <Stack gap="md">
        <PrinterHeading printer={printer} connected={connected} trailing={linkButton}>
          <Text tone="muted" numeric>
            {whereItIs(printer)}
          </Text>
          <Row wrap gap="sm">
            <StatusBadge
              showDot
              label={connected ? 'Connected' : 'Disconnected'}
              tone={connected ? 'success' : 'warning'}
            />
            <Text tone="muted">
              {paperOf(printer)}
              {scaleFactor !== 1 && ` · ${scaleFactor.toFixed(1)}x`}
            </Text>
          </Row>
          {!connected && status?.errorMessage && <Text tone="warning">{printerAdvice(status.errorMessage)}</Text>}
          {!connected && !builtIn && <Text tone="muted">Turn on the printer, then tap the link icon to connect.</Text>}
        </PrinterHeading>
        <OverflowActionRow
          actions={actions.filter((action) => action !== false)}
          menuTitle={name}
          moreAccessibilityLabel={`More actions for ${name}`}
        />
      </Stack>
    </Card>
  );
}
