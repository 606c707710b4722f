/*
 * Draws a small printer button whose icon, badge, dot and texts follow the default printer's
 * status and queue. `useDefaultPrinter` supplies that state, and `press` picks the action that
 * fits it. A reconnect runs through `tryAgain`, which sets the status by hand around `reconnect`
 * and `refresh` and reports the outcome as a toast. The printer service itself is loaded only when
 * a reconnect is asked for.
 */
import { useEffect, useEffectEvent, useId } from 'react';
import { counted } from '#lib/quantity.ts';
import { SECOND_MS } from '#lib/time.ts';
import { router } from '#platform/navigation.ts';
import { forceReconnectPrinter, loadPrinterService } from '#services/printing/triggers.ts';
import {
  CountBadge,
  Icon,
  Pressable,
  Spinner,
  showInfoToast,
  showSuccessToast,
  showWarningToast,
  Tooltip,
  useLongPress,
} from '#ui/index.ts';
import styles from './status.module.css';
import { type DefaultPrinterState, useDefaultPrinter } from './use-default-printer.ts';

interface PrinterStatusIndicatorProps {
  onStatusChange?(status: DefaultPrinterState['status']): void;
  size?: keyof typeof SIZES;
  showQueueBadge?: boolean;
}

/**
 * Icon size first, then the side of the square button: medium is a 22 px icon in a 44 px square.
 */
const SIZES = { small: [18, 36], medium: [22, 44], large: [26, 52] } as const;
const LONG = { duration: 'long' } as const;

const openSettings = () => router.push('/printer-settings');

/**
 * The order of the checks matters: queued receipts are named before the connection, so a connected
 * printer with two waiting reads "2 receipts queued" and not "Connected to…".
 */
function tooltipOf({ status, name, queued }: DefaultPrinterState): string {
  if (status === 'no_printer') return 'No printer configured — tap to set up';
  if (queued > 0) return `${counted(queued, 'receipt')} queued${name && ` (${name})`} — tap to reconnect`;
  if (status === 'connected') return `Connected to ${name || 'printer'}`;
  return status === 'connecting' ? 'Connecting to printer…' : `${name || 'Printer'} not connected — tap to reconnect`;
}

/**
 * Read out as the button's description. Unlike in the tooltip, "connecting" is tested before the
 * queue, so during a reconnect the hint speaks of the attempt even when receipts wait.
 */
function hintOf({ status, name, queued }: DefaultPrinterState): string {
  if (status === 'connected' && queued === 0) return `Connected to ${name || 'printer'}. Long press for settings.`;
  if (status === 'connecting') return 'Connecting to printer...';
  if (status === 'no_printer') return 'No printer configured. Tap to set up.';
  if (queued > 0) return 'Receipts are queued. Tap to reconnect or open settings.';
  return 'Printer not connected. Tap to reconnect, long press for settings.';
}

/** How many jobs still wait once the printer is back, and why; null when it stays away. */
async function reconnect(): Promise<{ left: number; problem?: string } | null> {
  const service = await loadPrinterService();
  const printer = service.getDefaultPrinter();
  if (!printer) return null;
  // Cable printers are connected by id and may need pairing again; the rest, and cable printers
  // whose transport begins with "desktop-host", take the general reconnect.
  const onCable = printer.type === 'serial' || printer.type === 'usb';
  if (!onCable || printer.metadata?.transport?.startsWith('desktop-host')) await forceReconnectPrinter();
  else if (!(await service.connect(printer.id))) {
    // The browser may have forgotten the port, and only a tap like this one may ask for it again.
    const { paperSize, profileId, metadata } = printer;
    // The old paper size and profile are handed on, so that pairing again does not start without
    // them.
    const paired = await service.pairUsbSerialPrinter({ usbOnly: true, isDefault: true, paperSize, profileId });
    const baudRate = metadata?.baudRate;
    // Puts the earlier baud rate back if pairing came up with another one: with 19200 stored and
    // 9600 after pairing, 19200 is applied. It is skipped when a different printer was picked,
    // since the old rate says nothing about that one.
    if (paired?.id === printer.id && profileId && baudRate && baudRate !== paired.metadata?.baudRate) {
      await service.applyUsbAutoConfig(printer.id, { profileId, paperSize, baudRate });
    }
  }
  // The default is asked for again because the pairing above may have made another printer the
  // default.
  if (!service.isConnected(service.getDefaultPrinter()?.id ?? printer.id)) return null;
  // The retry comes before the count, so `left` and `problem` describe the queue after it.
  await service.retryQueue();
  return { left: service.getQueueStats().pending, problem: service.whyQueueWaits() };
}

/** The printer in the till's header. A tap reconnects or explains; a long press opens the settings. */
export function PrinterStatusIndicator({
  onStatusChange,
  size = 'medium',
  showQueueBadge = true,
}: PrinterStatusIndicatorProps) {
  const printer = useDefaultPrinter(15 * SECOND_MS, '[PrinterIndicator] Error checking printer:');
  const { status, name, queued, refresh, setStatus } = printer;
  const hintId = useId();
  // An effect event sees the latest callback without being a dependency, so a parent that passes a
  // new function on each render does not cause extra reports. The first report is the initial
  // "connecting".
  const report = useEffectEvent((now: typeof status) => onStatusChange?.(now));
  useEffect(() => void report(status), [status]);

  async function tryAgain(): Promise<void> {
    setStatus('connecting');
    try {
      // A null result becomes an undefined `left`, which must stay distinct from 0: undefined
      // means no connection, 0 means connected with nothing waiting.
      const { left, problem } = (await reconnect()) ?? {};
      await refresh();
      if (left === undefined) {
        // Set after `refresh`, which would otherwise overwrite it with what it has read. It lasts
        // until the next read.
        setStatus('error');
        showWarningToast('Could not connect. Long press for settings', LONG);
      } else if (problem) showWarningToast(problem, LONG);
      else if (left > 0) showInfoToast(`Connected — printing ${left} queued receipt${left > 1 ? 's' : ''}…`, LONG);
      else showSuccessToast('Printer connected!');
    } catch (error) {
      console.error('[PrinterIndicator] Manual reconnect failed:', error);
      setStatus('error');
      showWarningToast('Connection failed. Long press for settings', LONG);
    }
  }

  // With a printer that is connected, a tap does not reconnect: it confirms the connection, or
  // opens the settings when receipts are still queued.
  function press(): void {
    if (status === 'no_printer') openSettings();
    else if (status !== 'connected') void tryAgain();
    else if (queued === 0) showSuccessToast(name ? `Connected to ${name}` : 'Printer connected');
    else {
      openSettings();
      showInfoToast(`${counted(queued, 'receipt')} waiting — opening printer settings`);
    }
  }

  const [iconSize, side] = SIZES[size];
  // With receipts queued the dot stays away, even when the printer is offline.
  const needsLook = queued === 0 && (status === 'error' || status === 'disconnected');
  return (
    <Tooltip text={tooltipOf(printer)}>
      <Pressable
        {...useLongPress(openSettings)}
        className={styles.indicator}
        style={{ width: side, height: side }}
        data-status={status}
        data-queued={queued > 0}
        aria-label={`Printer status: ${status.replace('_', ' ')}${queued > 0 ? `, ${queued} queued` : ''}`}
        aria-describedby={hintId}
        onPress={press}
      >
        {status === 'connecting' ? (
          <span className={styles.pulse}>
            <Spinner />
          </span>
        ) : (
          <Icon name={status === 'connected' ? 'print' : 'print-outline'} size={iconSize} />
        )}
        {needsLook && <i className={styles.dot} data-tone={status === 'error' ? 'danger' : 'warning'} />}
        {showQueueBadge && <CountBadge corner count={queued} max={9} />}
        <span id={hintId} hidden>
          {hintOf(printer)}
        </span>
      </Pressable>
    </Tooltip>
  );
}
