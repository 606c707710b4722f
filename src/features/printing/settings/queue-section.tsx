/*
 * Lists the print jobs still in the queue, with buttons to retry or cancel a single job and to
 * retry or clear them together. Jobs and printers come from usePrinter, and so do the actions on
 * one job. The actions on the whole queue come from printer-actions.ts, which shows its own
 * notices.
 */
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { printerAdvice } from '#services/printing/advice.ts';
import { nameAmong } from '#services/printing/printer-name.ts';
import { Button, IconButton, ListRow, Row, Section, useAction, VirtualList } from '#ui/index.ts';
import { usePrinter } from '../use-printer.ts';
import { askToClearQueue, retryQueue } from './printer-actions.ts';

/** What waits to be printed. Draws nothing while the queue is empty. */
export function QueueSection() {
  const { jobs, printers, retryJob, cancelJob } = usePrinter();
  // Wrapped for its busy flag, which keeps the "Retry all" button loading until the retry has
  // ended.
  const retry = useAction(retryQueue);
  // Must stay below the hooks: React needs the same hooks in the same order on every render, also
  // when the queue is empty.
  if (jobs.length === 0) return null;
  // A job without a printer id, or with one that is no longer in the list, reads as "the default
  // printer". The full list goes to nameAmong along with the printer found.
  function nameOf(printerId?: string): string {
    const printer = printers.find(({ id }) => id === printerId);
    return printer ? nameAmong(printers, printer) : 'the default printer';
  }
  const actions = (
    <Row gap="sm">
      <Button variant="ghost" size="sm" title="Clear queue" onPress={askToClearQueue} />
      <Button variant="secondary" size="sm" title="Retry all" loading={retry.busy} onPress={retry.run} />
    </Row>
  );
  // A failed job says "Failed on" and gets its own Retry button; any other status says "Waiting
  // for" and can just be cancelled.
  return (
    <Section title={`Print queue (${jobs.length})`} action={actions}>
      <VirtualList
        surface
        label="Print queue"
        rows={jobs}
        renderRow={({ id, printerId, createdAt, status, error }) => (
          <ListRow
            title={formatStoreDateTime(new Date(createdAt).toISOString())}
            subtitle={`${status === 'failed' ? 'Failed on' : 'Waiting for'} ${nameOf(printerId)}`}
            detail={error && printerAdvice(error)}
            trailing={
              <Row gap="xs">
                {status === 'failed' && (
                  <Button variant="secondary" size="sm" title="Retry" onPress={() => retryJob(id)} />
                )}
                <IconButton icon="trash-outline" label="Cancel this print" onPress={() => cancelJob(id)} />
              </Row>
            }
          />
        )}
      />
    </Section>
  );
}
