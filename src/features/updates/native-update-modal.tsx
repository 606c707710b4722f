/*
 * Walks a person through fetching and installing a new app version in a dialog. `step` says which
 * part of the dialog is shown, while `status` mirrors the download as the service reports it, so
 * the two change separately. Pressing Update leads to the store page or to a download, and a
 * finished download leads to the installer step or to an error with Retry. If the dialog is put
 * away during the download, the install waits until nobody is being served.
 */
import { useEffect, useRef, useState } from 'react';
import { untilNobodyIsServed } from '#features/till/until-nobody-is-served.ts';
import { errorMessage } from '#lib/values.ts';
import { type ApkDownloadStatus, DOWNLOAD_CANCELLED } from '#services/updates/native/apk-download.ts';
import { apkUpdateService } from '#services/updates/native/index.ts';
import { isAlreadyLatest, type ReinstallCheck } from '#services/updates/reinstall.ts';
import { updateService } from '#services/updates/update-service.ts';
import { Button, IconDisc, Modal, ModalTitle, ProgressBar, Text } from '#ui/index.ts';
import styles from './update-card.module.css';

interface NativeUpdateModalProps {
  visible: boolean;
  updateInfo: ReinstallCheck | null;
  onDismiss(): void;
  onUpdateComplete?(): void;
}

/**
 * The error text exists in the `error` mode alone, so setting another step also drops the old
 * message.
 */
type Step = { mode: 'prompt' | 'downloading' | 'installing' } | { mode: 'error'; error: string };

/**
 * `progress.progress` is a fraction: 0.42 is printed as 42%. Until some bytes have arrived the
 * text says that the download is starting, and with no progress at all the bar gets null instead
 * of a number.
 */
function DownloadProgress({ phase, progress }: ApkDownloadStatus) {
  const size = updateService.formatUpdateSize;
  return (
    <>
      <ProgressBar label="Downloading the update" value={progress?.progress ?? null} />
      <Text variant="sm" numeric>
        {phase === 'paused' && 'Paused · '}
        {progress?.downloadedBytes
          ? `${Math.round(progress.progress * 100)}% · ${size(progress.downloadedBytes)} of ${size(progress.totalBytes)}`
          : 'Starting download…'}
      </Text>
    </>
  );
}

export function NativeUpdateModal({ visible, updateInfo, onDismiss, onUpdateComplete }: NativeUpdateModalProps) {
  const [step, setStep] = useState<Step>({ mode: 'prompt' });
  const [status, setStatus] = useState<ApkDownloadStatus>({ phase: 'idle', progress: null });
  // The download's callback is created in one render and called much later. A ref lets it read
  // whether the dialog is visible at that moment, where the `visible` it closed over would be out
  // of date.
  const isInFront = useRef(visible);
  useEffect(() => {
    isInFront.current = visible;
  }, [visible]);
  const isLatest = updateInfo !== null && isAlreadyLatest(updateInfo);
  useEffect(() => apkUpdateService.subscribeDownloadStatus(setStatus), []);
  useEffect(() => {
    // The parent is told in an effect, since changing its state while this component renders is
    // not allowed. The line that returns null keeps the dialog from showing in the meantime.
    if (visible && isLatest) onDismiss();
  }, [visible, isLatest, onDismiss]);
  // Returning null does not unmount the component, so `step`, the subscription and a running
  // download survive being hidden, and the dialog reopens where it was.
  if (!visible || !updateInfo || isLatest) return null;

  const backToPrompt = () => setStep({ mode: 'prompt' });
  // A rejection is turned into the same shape as a reported failure, so both end in the error
  // step, and an empty message becomes "Download failed". A cancelled download sets no step here,
  // because `cancel` goes back to the prompt itself. The last argument holds back the install:
  // with the dialog in front it passes at once, otherwise it looks for a free moment and gives up
  // after ten minutes.
  const download = async () => {
    setStep({ mode: 'downloading' });
    const { success, error } = await apkUpdateService
      .downloadAndInstall(updateInfo, undefined, () => untilNobodyIsServed(() => !isInFront.current))
      .catch((failure) => ({ success: false, error: errorMessage(failure, '') }));
    if (success) {
      setStep({ mode: 'installing' });
      onUpdateComplete?.();
    } else if (error !== DOWNLOAD_CANCELLED) {
      setStep({ mode: 'error', error: error || 'Download failed' });
    }
  };
  const update = () =>
    updateService.shouldUseStoreUpdates() ? updateService.openStoreUpdatePage().then(onDismiss) : download();
  // After a download that failed or paused, this starts downloading again straight away. After
  // other failures it returns to the prompt, where Update has to be pressed once more.
  const retry = () => (status.phase === 'error' || status.phase === 'paused' ? download() : backToPrompt());
  // The prompt comes back whether or not the cancelling succeeds, so nobody is stuck on the
  // progress view.
  const cancel = () => apkUpdateService.cancelDownload().then(backToPrompt, backToPrompt);
  const openDownloadPage = () => {
    void updateService.openDownloadPage(true);
    onDismiss();
  };
  // Where this is false the prompt offers no Update button, and the download page becomes the
  // primary choice.
  const canUpdateHere = apkUpdateService.isSupported();

  return (
    <Modal visible onClose={onDismiss} className={styles.card}>
      <div className={styles.content}>
        <IconDisc icon="download-outline" size={80} tone="primary" />
        <ModalTitle className={styles.title}>Update Required</ModalTitle>
        {canUpdateHere ? (
          <Text as="p" numeric>
            v{updateInfo.currentVersion} → <strong>v{updateInfo.latestVersion}</strong>
          </Text>
        ) : (
          <p>Please download the latest version from our website.</p>
        )}
        {step.mode === 'prompt' && canUpdateHere && (
          <>
            {updateInfo.releaseNotes && <p className={styles.notes}>{updateInfo.releaseNotes}</p>}
            <Button size="lg" title="Update" onPress={update} />
          </>
        )}
        {step.mode === 'installing' && <p>Follow the installer to finish. Do not uninstall the app.</p>}
        {step.mode === 'error' && (
          <>
            <Text as="p" role="alert" tone="danger">
              {step.error}
            </Text>
            <Button size="lg" title="Retry" onPress={retry} />
          </>
        )}
        {step.mode === 'downloading' ? (
          <>
            <DownloadProgress {...status} />
            <Button variant="secondary" title="Cancel" onPress={cancel} />
          </>
        ) : (
          <>
            <Button
              variant={canUpdateHere ? 'secondary' : 'primary'}
              title="Open Download Page"
              onPress={openDownloadPage}
            />
            <Button variant="ghost" title="Later" onPress={onDismiss} />
          </>
        )}
      </div>
    </Modal>
  );
}
