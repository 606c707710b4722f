/*
 * Shows an alert bar with advice, a reconnect button and a way to the printer settings. The state
 * read by `useDefaultPrinter` is boiled down to one string, the situation, and a dismissal stores
 * that string, so hiding is a comparison and not a flag. After a reconnect the state is refreshed
 * at once instead of at the next 12-second read.
 */
import { useState } from 'react';
import { counted } from '#lib/quantity.ts';
import { SECOND_MS } from '#lib/time.ts';
import { router } from '#platform/navigation.ts';
import { reconnectPrinterAndTell } from '#services/printing/triggers.ts';
import { Button, Icon, IconButton, Text, useAction } from '#ui/index.ts';
import styles from './status.module.css';
import { useDefaultPrinter } from './use-default-printer.ts';

/**
 * Waiting receipts come before the offline advice, and an empty name falls back to a general
 * wording.
 */
function adviceOf(queued: number, name: string): string {
  if (queued > 0) return `Turn on ${name || 'your printer'} or tap Reconnect — queued receipts print automatically.`;
  if (name) return `${name} is offline. Turn it on, then reconnect before the next sale.`;
  return 'Your default printer is offline. Turn it on, then reconnect.';
}

/** Only while receipts wait or the default printer is offline. Dismissed, it returns when that changes. */
export function PrinterAttentionBanner() {
  const { status, name, queued, problem, refresh } = useDefaultPrinter(
    12 * SECOND_MS,
    '[PrinterAttentionBanner] refresh failed:',
  );
  // Emptied during render once the printer is connected with nothing queued. React allows this
  // because the condition is false on the next pass.
  const [dismissed, setDismissed] = useState<string | null>(null);
  const again = useAction(() => reconnectPrinterAndTell().then(refresh));
  // Dismissed at "queued:2", the bar comes back at "queued:3" and also at "queued:1". With an
  // empty queue, only "disconnected" counts as a situation; "connecting", "error" and "no_printer"
  // give false.
  const situation = queued > 0 ? `queued:${queued}` : status === 'disconnected' && `offline:${name}`;
  // The same trouble on another day is news again.
  if (dismissed && !situation && status === 'connected') setDismissed(null);
  if (!situation || situation === dismissed) return null;

  return (
    <div role="alert" className={styles.banner}>
      <Icon name={queued > 0 ? 'documents-outline' : 'print-outline'} />
      <div className={styles.words}>
        <Text as="div" weight="bold" lines={1}>
          {queued > 0 ? `${counted(queued, 'receipt')} waiting to print` : 'Printer not connected'}
        </Text>
        <Text as="div" lines={2}>
          {problem ?? adviceOf(queued, name)}
        </Text>
      </div>
      <div className={styles.controls}>
        <Button
          variant="secondary"
          size="sm"
          title="Reconnect"
          aria-label="Reconnect printer"
          loading={again.busy}
          onPress={again.run}
        />
        <IconButton
          icon="settings-outline"
          label="Open printer settings"
          onPress={() => router.push('/printer-settings')}
        />
        <IconButton icon="close" label="Dismiss printer alert" onPress={() => setDismissed(situation)} />
      </div>
    </div>
  );
}
