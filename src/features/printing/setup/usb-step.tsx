/*
 * Finds printers on the USB cable and connects the one the user picks. The search result supplies
 * the status line, the rows and the help steps, and Rescan runs it again. Every way to connect
 * goes through pair with connectUsbPrinter: with a candidate from the rows, without one from the
 * browser's list, or with that list widened to all ports.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { connectUsbPrinter } from '#services/printing/pairing/connect-step.ts';
import { discoverUsbCandidates } from '#services/printing/pairing/usb-candidates.ts';
import { Button, ListRow, LoadState, Row, Sheet, Spinner, Stack, Text } from '#ui/index.ts';
import styles from '../printing.module.css';
import { PrinterSupportCopyButton } from '../support-copy-button.tsx';
import type { Pairing } from './pairing.ts';

/**
 * While busy, Back and the buttons that open the browser's list are disabled, so a second attempt
 * cannot be started from them or the step left by Back halfway.
 */
export function UsbStep({ pair, busy, notice, noneChosen, onBack, onClose }: Pairing) {
  // The data is missing until the first search ends, which is why the footer reads it with a
  // question mark: "Choose from list" appears once the search has said that Web Serial is
  // supported.
  const search = useLocalQuery(() => discoverUsbCandidates(), []);
  // The browser's list is the main button when the search found nothing, and steps back to
  // secondary when there are rows to tap.
  const footer = (
    <>
      <Button variant="secondary" title="Back" disabled={busy} onPress={onBack} />
      {search.data?.webSerialSupported && (
        <Button
          variant={search.data.status === 'found' ? 'secondary' : 'primary'}
          title="Choose from list"
          disabled={busy}
          onPress={() => pair(() => connectUsbPrinter())}
        />
      )}
    </>
  );
  // "Show all ports" appears after the browser's list was closed without a choice; usbOnly false
  // lifts the limit to USB ports, for a printer that was not on the list. Candidates come before
  // the selectable queues. The help steps and the support button show when nothing was found, and
  // also beside a notice, so a failed attempt on a found printer gets help too.
  return (
    <Sheet visible title="USB cable" subtitle="Plug the printer in and turn it on." onClose={onClose} footer={footer}>
      <LoadState of={search}>
        {({ statusLine, candidates, selectableQueues, helpSteps, status }) => (
          <Stack gap="sm">
            {notice}
            {noneChosen && (
              <Button
                variant="secondary"
                title="Show all ports"
                disabled={busy}
                onPress={() => pair(() => connectUsbPrinter(undefined, { usbOnly: false }))}
              />
            )}
            <Row justify="space-between">
              <Text role="status" weight="semiBold">
                {busy ? 'Connecting…' : statusLine}
              </Text>
              {busy ? (
                <Spinner />
              ) : (
                <Button variant="ghost" size="sm" icon="refresh" title="Rescan" onPress={search.reload} />
              )}
            </Row>
            {[...candidates, ...selectableQueues].map((candidate) => (
              <ListRow
                key={candidate.id}
                variant="card"
                title={candidate.label}
                subtitle={candidate.detail}
                showChevron
                onPress={() => pair(() => connectUsbPrinter(candidate))}
              />
            ))}
            {(status !== 'found' || notice) && (
              <>
                <ol className={styles.steps}>
                  {helpSteps.map((step) => (
                    <li key={step}>{step}</li>
                  ))}
                </ol>
                <PrinterSupportCopyButton variant="compact" />
              </>
            )}
          </Stack>
        )}
      </LoadState>
    </Sheet>
  );
}
