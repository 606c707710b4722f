import { lazy, Suspense, useEffect } from 'react';
import { router } from '#platform/navigation.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { usePrinterSetupPrompt } from '#state/printer-setup-store.ts';

const Wizard = lazy(async () => ({ default: (await import('./wizard.tsx')).PrinterSetupWizard }));

/** Shows the set-up over whichever screen found no printer. */
export function PrinterSetupPromptHost() {
  const { visible, close, finish, byDialog } = usePrinterSetupPrompt();
  // A print that waits must not pass to the next person who signs in.
  useEffect(() => close, [close]);
  useEffect(
    () =>
      getDesktopHostApi()?.onMenuAction(
        ({ action }) => action === 'open-printer-setup' && router.push('/printer-settings'),
      ),
    [],
  );
  if (!visible) return null;

  function printByDialog(): void {
    close();
    byDialog?.();
  }
  return (
    <Suspense>
      <Wizard visible onCancel={close} onComplete={finish} onUseDialog={byDialog ? printByDialog : undefined} />
    </Suspense>
  );
}
