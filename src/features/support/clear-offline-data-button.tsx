import { errorMessage } from '#lib/values.ts';
import { isOnline } from '#platform/network.ts';
import { formatClearOfflineDataWarning } from '#services/support/repair/texts.ts';
import { Button, confirm, showInfo, useAction } from '#ui/index.ts';

const OFFLINE = '\n\nThis device is offline. It cannot sell until it is back online and has downloaded the outlet.';

async function askAndClear(): Promise<void> {
  const { clearOfflineDataAndReload, getWebRecoveryImpact } = await import('#services/support/repair/offline-data.ts');
  const warning = formatClearOfflineDataWarning(await getWebRecoveryImpact()) + ((await isOnline()) ? '' : OFFLINE);
  if (!(await confirm('Clear offline data?', warning, { confirmText: 'Clear and reload', destructive: true }))) return;
  await clearOfflineDataAndReload().catch((error) => showInfo('Could not clear offline data', errorMessage(error)));
}

export function ClearOfflineDataButton() {
  const { run, busy } = useAction(askAndClear);
  return <Button variant="dangerSoft" title="Clear offline data" loading={busy} onPress={run} />;
}
