/*
 * Covers the whole screen with a demand to update, which a person cannot simply close. Without a
 * usable percentage it shows the Update button; with one it shows the progress and, if the parent
 * allows it, a way to go on working. The parent owns the download and passes its state in, while
 * the gate itself keeps just the error of the last try. Once there is trouble, from that error or
 * from an earlier failed install, it also offers to put the update off.
 */
import { useState } from 'react';
import { clamp } from '#lib/values.ts';
import { Button, IconDisc, Modal, ModalTitle, ProgressBar, Text, useAction } from '#ui/index.ts';
import styles from './update-card.module.css';

const REQUIRED = 'A required update is ready. Please update now to keep taking sales safely.';
const DOWNLOADING =
  'Downloading the update. If a call or another interruption takes you away, the download pauses and resumes when you return.';
const PAUSED = 'Download paused. It will continue from where it stopped when you return to the app.';
const WARNING =
  'Do not uninstall the app — that deletes uploads that have not reached the cloud yet. If install fails or the old version comes back, reopen the app and tap Fix my device (it backs up pending uploads first).';
const NOT_INSTALLED = 'The update was not installed, and the old version is still here. It can wait until tomorrow.';
const NOT_STARTED = 'Could not start the update. Check your connection and try again.';

interface UpdateRequiredGateProps {
  latestVersion?: string;
  /**
   * This also picks the view: null, undefined or a negative number means that no download is under
   * way, while 0 already shows the progress bar.
   */
  downloadPercent?: number | null;
  downloadPaused?: boolean;
  /** It was asked for before, and the old version is still here. */
  hasFailed?: boolean;
  /**
   * A rejection is what the gate reports as a failure, so the promise should reject when the
   * update cannot start.
   */
  onUpdate(): Promise<unknown>;
  /** While it downloads. */
  onKeepWorking?(): void;
  /** Offered once the update has failed. */
  onPutOff(): void;
}

/** A dialog that nothing closes, so that the register's keys and the scanner rest too. */
export function UpdateRequiredGate(props: UpdateRequiredGateProps) {
  const {
    latestVersion,
    downloadPercent,
    downloadPaused = false,
    hasFailed,
    onUpdate,
    onKeepWorking,
    onPutOff,
  } = props;
  // An empty string means no error, which lets `trouble` fall through to the older failure.
  const [error, setError] = useState('');
  // The old message is cleared first, so a new try does not run beneath the last one's error. The
  // failure is caught here and its own message shown; something thrown that is not an `Error` gets
  // the general text.
  const update = useAction(async () => {
    setError('');
    await onUpdate().catch((failure) => setError(failure instanceof Error ? failure.message : NOT_STARTED));
  });
  // An error from this try goes before the note about an earlier one, and that note is hidden
  // while a new try runs. The same value decides whether "Keep selling for now" is offered, so the
  // button comes and goes with the message.
  const trouble = error || (hasFailed && !update.busy && NOT_INSTALLED);
  // For example -1 and NaN give null, 0 stays 0, and 140 becomes 100. Null has to stay apart from
  // 0, so the checks below compare with null and do not test for a falsy value.
  const percent = typeof downloadPercent === 'number' && downloadPercent >= 0 ? clamp(downloadPercent, 0, 100) : null;
  // Used only when there is a percentage; before that, `REQUIRED` is shown even if
  // `downloadPaused` is true.
  const progressText = downloadPaused ? PAUSED : DOWNLOADING;

  // `onClose` does nothing on purpose: the ways out are the update itself, `onKeepWorking` during
  // a download, and `onPutOff` after trouble. The parent has to stop rendering the gate to take it
  // away.
  return (
    <Modal visible busy aria-busy={update.busy} placement="full" onClose={() => {}} className={styles.cover}>
      <div className={styles.content}>
        <IconDisc icon="cloud-download-outline" size={80} tone="primary" />
        <ModalTitle className={styles.title}>Update to keep selling</ModalTitle>
        <Text as="p">{percent === null ? REQUIRED : progressText}</Text>
        <Text as="p" variant="sm" tone="neutral">
          {WARNING}
        </Text>
        {percent === null ? (
          <>
            <Button
              size="lg"
              fullWidth
              title="Update now"
              aria-label="Update the app now"
              loading={update.busy}
              onPress={update.run}
            />
            {update.busy && <Text variant="sm">Starting download…</Text>}
          </>
        ) : (
          <>
            <ProgressBar label="Downloading the update" value={percent} max={100} />
            <Text weight="semiBold" numeric>
              {percent}%
            </Text>
            {onKeepWorking && <Button title="Keep working meanwhile" variant="ghost" onPress={onKeepWorking} />}
          </>
        )}
        {latestVersion && (
          <Text variant="sm" tone="muted">
            Version {latestVersion}
          </Text>
        )}
        {trouble && (
          <Text as="p" role="alert" variant="sm" tone="danger">
            {trouble}
          </Text>
        )}
        {trouble && <Button title="Keep selling for now" variant="ghost" onPress={onPutOff} />}
      </div>
    </Modal>
  );
}
