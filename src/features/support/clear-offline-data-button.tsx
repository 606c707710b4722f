/*
 * A button that clears the offline data of this device after one question. The question is put
 * together from three parts: the sales that are not online yet, what the clearing itself affects,
 * and whether the outlet could be downloaded again afterwards. Each part is gathered first, and
 * only a confirmed answer leads to the clearing and the reload.
 */
import { attempt } from '#lib/attempt.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { SECOND_MS } from '#lib/time.ts';
import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { formatClearOfflineDataWarning } from '#services/support/repair/texts.ts';
import { fetchBootstrapStatus } from '#services/sync/download/receiving/snapshot-request.ts';
import { sumUnsentSales } from '#services/sync/health/status.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Button, confirm, showInfo, useAction } from '#ui/index.ts';

const PATIENCE_MS = 5 * SECOND_MS;

const OFFLINE = '\n\nThis device is offline. It cannot sell until it is back online and has downloaded the outlet.';

const NO_ANSWER =
  '\n\nThe cloud does not give out the outlet just now. This device cannot sell until it has downloaded it.';

async function describeOutage(storeId: string | undefined): Promise<string> {
  // Asked first, because without a network the request below could only fail, and the offline text
  // says more exactly why.
  if (!(await isOnline())) return OFFLINE;
  // With no store selected there is nothing to ask for, so this gives true and no outage is
  // reported. A falsy status counts as no answer, and the signal ends the request after
  // `PATIENCE_MS` so that the question is not held up for long.
  const ask = async () =>
    !storeId || (await fetchBootstrapStatus(storeId, { signal: AbortSignal.timeout(PATIENCE_MS) }));
  return (await attempt('[Support] The outlet could not be downloaded again', ask)) ? '' : NO_ANSWER;
}

/** A damaged database can still be cleared. */
const UNCOUNTED = 'How many sales on this till are not online yet could not be counted.\n\n';

const describeUnsent = ({ count, cents }: { count: number; cents: number }, currency: string): string =>
  count > 0
    ? `${counted(count, 'sale')} worth ${formatCurrency(cents, currency)} on this till ${count === 1 ? 'is' : 'are'} not online yet.\n\n`
    : '';

async function askAndClear(): Promise<void> {
  const { clearOfflineDataAndReload, getWebRecoveryImpact } = await import('#services/support/repair/offline-data.ts');
  const { selectedStore } = useAuthStore.getState();
  const sales = await attempt('[Support] The unsent sales could not be counted', () => sumUnsentSales(null));
  // A count of zero still comes as an object and adds no text, while a count that failed gives
  // `UNCOUNTED`. The two must stay apart, or a damaged database would look as if nothing were
  // lost.
  const unsent = sales ? describeUnsent(sales, knownCurrency(selectedStore?.currency_code)) : UNCOUNTED;
  const outage = await describeOutage(selectedStore?.id);
  const warning = formatClearOfflineDataWarning(await getWebRecoveryImpact()) + outage;
  if (!(await confirm('Clear offline data?', unsent + warning, { confirmText: 'Clear and reload', destructive: true })))
    return;
  // The failure is caught here, so the action ends normally and the button stops loading.
  await clearOfflineDataAndReload().catch((error) => showInfo('Could not clear offline data', errorMessage(error)));
}

export function ClearOfflineDataButton() {
  const { run, busy } = useAction(askAndClear);
  return <Button variant="dangerSoft" title="Clear offline data" loading={busy} onPress={run} />;
}
