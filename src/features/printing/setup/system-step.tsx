/*
 * Lists the printers that the desktop host reports and adds the one that is tapped. Discovery runs
 * through usePrinter, starts when the step is shown and can be repeated with Rescan. Adding goes
 * through pair, which moves the wizard on or fills the notice.
 */
import type { FoundPrinter } from '#services/printing/types.ts';
import { Button, EmptyState, ListRow, Placeholder, Sheet, Stack, useOnShown } from '#ui/index.ts';
import { usePrinter } from '../use-printer.ts';
import type { Pairing } from './pairing.ts';

/** The printers that are installed on this computer. */
export function SystemStep({ pair, notice, onBack, onClose }: Pairing) {
  const { discoveredPrinters, isDiscovering, startDiscovery, stopDiscovery, addPrinter } = usePrinter();
  // Hands stopDiscovery back as the clean-up, so a search does not run on after the step is left.
  useOnShown(() => {
    void startDiscovery();
    return stopDiscovery;
  });
  // Discovery may hold printers from other sources too. The prefix lets through 'desktop_host_raw'
  // and its siblings.
  const queues = discoveredPrinters.filter(({ source }) => source.startsWith('desktop_host'));
  // Starts with 80mm paper; the width can be changed later in the printer's settings. The async
  // wrapper gives pair the promise it expects.
  const add = async (found: FoundPrinter) => addPrinter(found, { paperSize: '80mm' });
  const footer = (
    <>
      <Button variant="secondary" title="Back" onPress={onBack} />
      <Button variant="secondary" icon="refresh" title="Rescan" loading={isDiscovering} onPress={startDiscovery} />
    </>
  );
  // An empty list has two looks: a placeholder while the search runs, and the advice to rescan
  // once it has ended.
  return (
    <Sheet visible title="System printer" subtitle="Installed on this computer" onClose={onClose} footer={footer}>
      <Stack gap="sm">
        {notice}
        {queues.map((found) => (
          <ListRow
            key={found.id}
            variant="card"
            title={found.name}
            subtitle={found.source === 'desktop_host_raw' ? 'Receipt printer' : 'Office printer'}
            showChevron
            onPress={() => pair(() => add(found))}
          />
        ))}
        {queues.length === 0 && isDiscovering && <Placeholder />}
        {queues.length === 0 && !isDiscovering && (
          <EmptyState
            icon="print-outline"
            title="No printers found"
            description="Add the printer in this computer’s settings, then rescan."
          />
        )}
      </Stack>
    </Sheet>
  );
}
