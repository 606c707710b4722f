/*
 * Shows the till what is wrong with stamping at the open outlet and lets the cashier reprint
 * stamped slips. A read first gives the cloud a short time to catch up, then takes the counts and
 * the slips from the local database. Pressing the button prints through the printer or a print
 * window, reports the outcome, and reads the badge again. Slips that only opened as a preview are
 * noted as printed after somebody confirms it.
 */
import { useEffect, useEffectEvent } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { counted } from '#lib/quantity.ts';
import { SECOND_MS } from '#lib/time.ts';
import { withPrintWindow } from '#platform/print-document.ts';
import { showInfoToast, showSuccessToast, showWarningToast } from '#platform/toast.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { hasPrinter } from '#services/printing/triggers.ts';
import { catchUpFiscalEvents } from '#services/sales/fiscal/catch-up.ts';
import { type FiscalEvent, loadReprintNeededEvents, loadTillFiscalBadge } from '#services/sales/fiscal/events.ts';
import { noteStampPrinted } from '#services/sales/fiscal/receipt-stamp.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, confirm, Stack, useAction } from '#ui/index.ts';
import styles from './till-fiscal-outlet-banner.module.css';

/** A preview is not yet paper. */
async function askWhetherPrinted(slips: readonly FiscalEvent[]): Promise<void> {
  const question = `${counted(slips.length, 'slip')} opened for printing. Slips that are on paper leave this list.`;
  // A "No" covers the whole batch: nothing is noted, and the slips stay as they were.
  if (!(await confirm('Did they all print?', question, { confirmText: 'Yes, all of them', cancelText: 'No' }))) return;
  // Noted one after the other. If one fails, those before it stay noted, and the error ends in the
  // catch of the reprint.
  for (const slip of slips) await noteStampPrinted(slip);
}

async function reprint(storeId: string, again: boolean): Promise<void> {
  try {
    // Loaded on the first press only, and inside the try, so that a failed load gives the same
    // warning as a failed print.
    const { reprintStampedSlips } = await import('#services/printing/stamped-slips.ts');
    const { waiting, printed, previewed } = await reprintStampedSlips(storeId, { again });
    // The order of these cases matters. With 2 printed and 1 previewed, the question about the 1
    // preview comes up and the success message is left out.
    if (waiting === 0) showInfoToast('No stamped slips waiting to reprint.');
    else if (previewed.length > 0) await askWhetherPrinted(previewed);
    else if (printed > 0) showSuccessToast(`Reprinted ${counted(printed, 'EVAT slip')}`);
    else if (hasPrinter()) showWarningToast('Could not reprint stamped slips. Check the printer.');
  } catch (error) {
    console.error('[Fiscal] Reprint failed:', error);
    showWarningToast('Could not reprint stamped EVAT slips.');
  }
}

/** What the cloud says later than this shows at the next visit: a notice must not push away what is being pressed. */
const CLOUD_WAIT_MS = SECOND_MS;

/**
 * The catch-up's result is thrown away; what counts is what it has written by the time the local
 * reads start. If it takes three seconds, the reads begin after one.
 */
async function readBadge(storeId: string, db?: LocalDb) {
  await withTimeoutOr(
    attempt('[Fiscal] Could not catch up:', () => catchUpFiscalEvents(storeId, db)),
    CLOUD_WAIT_MS,
    undefined,
  );
  return { ...(await loadTillFiscalBadge(storeId, db)), slips: await loadReprintNeededEvents(storeId, db) };
}

/** They stay on the list until somebody who may change the outlet's settings takes them off. */
function PrintedSlips({ slips }: { slips: readonly FiscalEvent[] }) {
  if (slips.length === 0) return null;
  return (
    <ul aria-label="Printed already" className={styles.printed}>
      {slips.map(({ id, invoice_number, reprinted_at }) => (
        <li key={id}>{`${invoice_number ?? 'Slip'} printed ${formatStoreDateTime(reprinted_at ?? '')}`}</li>
      ))}
    </ul>
  );
}

/** The open outlet's stamping trouble. Draws nothing while there is none. `onKnown`: what stands under it may be drawn. */
export function TillFiscalOutletBanner({ onKnown }: { onKnown?(): void }) {
  const storeId = useAuthStore((state) => state.selectedStore?.id);
  const { isOnline } = useNetworkStatus();
  const badge = useLocalQuery(async (db) => (storeId ? readBadge(storeId, db) : null), [storeId, isOnline], {
    once: true,
  });
  // Calls the newest callback without making it a dependency, so a parent that passes a new
  // function on each render does not set the effect off again.
  const tellKnown = useEffectEvent(() => onKnown?.());
  useEffect(() => {
    // Loading also ends on an error or without an outlet, so what waits under the banner is not
    // held back by a failed read.
    if (!badge.loading) tellKnown();
  }, [badge.loading]);
  const slips = badge.data?.slips ?? [];
  // The length is tested because every() is true for an empty list. Once all slips have been
  // printed, the button asks to print them again.
  const allPrinted = slips.length > 0 && slips.every((slip) => slip.reprinted_at);
  const { run, busy } = useAction(async () => {
    const print = async () => void (storeId && (await reprint(storeId, allPrinted)));
    // The window helper is handed the function and not a running promise, so that it can have its
    // window ready before printing begins.
    await (hasPrinter() ? print() : withPrintWindow(print));
    // The badge is read once and not followed, so the new counts have to be asked for.
    badge.reload();
  });
  if (!badge.data || badge.error) return null;

  const { reprintNeeded, pending, failed } = badge.data;
  // With 2 to reprint, none pending and 1 failed this gives "2 reprint" and "1 failed"; zero
  // counts drop out, and with none left the banner is not drawn.
  const parts = Object.entries({ reprint: reprintNeeded, pending, failed })
    .filter(([, count]) => count > 0)
    .map(([word, count]) => `${count} ${word}`);
  if (parts.length === 0) return null;
  // Pending or failed documents alone give no button, since there is no stamped slip to print.
  const action = reprintNeeded > 0 && (
    <Button
      variant="secondary"
      size="sm"
      title={busy ? 'Reprinting…' : allPrinted ? 'Print them again' : 'Reprint stamped slips'}
      disabled={busy}
      onPress={run}
    />
  );
  return (
    <Banner tone="warning" icon="receipt-outline" title="EVAT · this outlet">
      <Stack gap="sm" align="start">
        <p>{`${parts.join(' · ')}. This is not the merchant inbox.`}</p>
        <PrintedSlips slips={slips.filter((slip) => slip.reprinted_at)} />
        {action}
      </Stack>
    </Banner>
  );
}
