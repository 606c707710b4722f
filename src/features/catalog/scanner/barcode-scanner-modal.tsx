/*
 * Runs a full-screen dialog that looks for a barcode in the live camera picture and passes the
 * code to its owner. The camera's state picks the view: a waiting notice, a refusal with a way to
 * grant access, a notice that no camera is available, or the scanner. The scanner polls the video
 * element that the viewfinder hands it, reports a code, and closes after a short delay unless the
 * user asks to scan again. Retries go up to the modal, which remounts the camera view and so
 * starts the whole path anew.
 */
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { useCamera } from '#features/shared/use-camera.ts';
import { Viewfinder } from '#features/shared/viewfinder.tsx';
import { sleep } from '#lib/async.ts';
import {
  isPermanentlyDenied,
  openAppPermissionSettings,
  readCameraPermission,
} from '#platform/capabilities/permissions.ts';
import { Button, Icon, keepLatePresses, LinkButton, Modal, ModalCloseButton, Spinner, Text } from '#ui/index.ts';
import { openBarcodeReader } from './barcode-reader.ts';
import styles from './barcode-scanner-modal.module.css';

const CLOSE_AFTER_SCAN_MS = 500;
const BETWEEN_LOOKS_MS = 80;

interface BarcodeScannerModalProps {
  visible: boolean;
  onClose(): void;
  onScan(code: string): void;
}

type Scanning = Omit<BarcodeScannerModalProps, 'visible'> & { onRetry(): void };

/** Hands over one code from the camera and closes. What the code means is the caller's business. */
export function BarcodeScannerModal({ visible, onClose, onScan }: BarcodeScannerModalProps) {
  // Serves as the key of the camera view. A new number makes React throw away the old view with
  // its camera hook and any failed state, so a retry needs no reset code of its own.
  const [attempt, setAttempt] = useState(0);
  return (
    <Modal visible={visible} placement="full" aria-label="Scan Barcode" className={styles.screen} onClose={onClose}>
      <CameraView key={attempt} onClose={onClose} onScan={onScan} onRetry={() => setAttempt(attempt + 1)} />
    </Modal>
  );
}

function CameraView(props: Scanning) {
  const { onClose, onRetry } = props;
  const camera = useCamera('environment');
  if (camera.state === 'live') return <Scanner {...props} stream={camera.stream} />;
  if (camera.state === 'refused') return <Refused {...props} />;
  if (camera.state === 'unavailable') {
    return (
      <Notice title="No camera available" onClose={onClose}>
        <p>Connect a camera, or close the app that is using it, and try again.</p>
        <Button title="Try again" onPress={onRetry} />
      </Notice>
    );
  }
  return (
    <Notice onClose={onClose}>
      <Spinner size={36} />
      <p>Requesting camera permission...</p>
    </Notice>
  );
}

function Notice({ title, onClose, children }: { title?: string; onClose(): void; children: ReactNode }) {
  return (
    <div className={styles.notice}>
      <ModalCloseButton label="Close scanner" className={styles.corner} onPress={onClose} />
      {title && (
        <>
          <Icon name="camera-outline" size={48} />
          <Text as="h2" variant="lg" weight="bold">
            {title}
          </Text>
        </>
      )}
      {children}
      <Button variant="ghost" title="Cancel" aria-label="Cancel scan" onPress={onClose} />
    </div>
  );
}

function Refused({ onClose, onRetry }: Scanning) {
  // Stays false until the permission has been read, so the first render offers the plain grant
  // button, which simply retries the camera. Once the denial proves permanent, the button leads to
  // the settings instead.
  const [forGood, setForGood] = useState(false);
  // Lets the focus listener, which is registered once on mount, call the onRetry of the latest
  // render.
  const retry = useEffectEvent(onRetry);
  useEffect(() => {
    void readCameraPermission().then((permission) => setForGood(isPermanentlyDenied(permission)));
    // Back from the settings, the camera starts by itself.
    const onReturn = () => void readCameraPermission().then(({ granted }) => granted && retry());
    window.addEventListener('focus', onReturn);
    return () => window.removeEventListener('focus', onReturn);
  }, []);
  return (
    <Notice title="Camera Access Required" onClose={onClose}>
      <p>
        {forGood
          ? 'Camera access was denied. Open Settings, enable Camera for Tavo POS, then return here to scan barcodes.'
          : 'Tavo POS needs camera access to scan product barcodes.'}
      </p>
      <Button
        title={forGood ? 'Open Settings' : 'Grant Permission'}
        onPress={forGood ? openAppPermissionSettings : onRetry}
      />
    </Notice>
  );
}

function Scanner({ stream, onScan, onClose, onRetry }: Scanning & { stream: MediaStream }) {
  // Held in state and not in a ref, because the element's arrival must run the effect below again.
  // Until then that effect returns early and nothing is scanned.
  const [video, setVideo] = useState<HTMLVideoElement | null>(null);
  // Goes from looking to scanned, and back when the user taps to scan again. The failed state has
  // no way back here; it ends when a retry remounts the view.
  const [state, setState] = useState<'looking' | 'scanned' | 'failed'>('looking');
  const report = useEffectEvent(onScan);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    // Tapping to scan again changes the state, and the cleanup then clears this timer. A tap
    // within the 500 ms therefore keeps the dialog open and starts a new loop.
    if (state === 'scanned') {
      const timer = setTimeout(() => close(), CLOSE_AFTER_SCAN_MS);
      return () => clearTimeout(timer);
    }
    if (!video || state !== 'looking') return;
    // Belongs to one run of the effect. The cleanup sets it to false, which ends a loop that is
    // still waiting on a read or a pause, so an old loop cannot report after the view is gone.
    let wanted = true;
    async function look(picture: HTMLVideoElement): Promise<void> {
      const read = await openBarcodeReader();
      while (wanted) {
        // Before the video has data for the current position there is no frame to read, so such a
        // round counts as one without a code.
        const code = picture.readyState >= picture.HAVE_CURRENT_DATA ? await read(picture) : null;
        // The flag is tested again because the effect may have been cleaned up while the read was
        // awaited.
        if (code && wanted) {
          setState('scanned');
          return report(code);
        }
        // The pause starts after the read has finished, so looks of one loop never overlap,
        // however slow a read is.
        await sleep(BETWEEN_LOOKS_MS);
      }
    }
    // A failure to open the reader and a failed read both end the loop here. One that arrives
    // after the cleanup is logged but no longer changes the view.
    look(video).catch((error) => {
      console.error('[BarcodeScanner] Could not read the picture:', error);
      if (wanted) setState('failed');
    });
    return () => {
      wanted = false;
    };
  }, [video, state]);

  if (state === 'failed') {
    return (
      <Notice title="The scanner could not start" onClose={onClose}>
        <p>Try again, or type the code.</p>
        <Button title="Try again" onPress={onRetry} />
      </Notice>
    );
  }
  return (
    <div className={styles.scanner} data-theme="dark">
      <Viewfinder stream={stream} onReady={setVideo} />
      <header className={styles.head}>
        <div>
          <Text as="h2" variant="lg" weight="bold">
            Scan Barcode
          </Text>
          <Text as="p" variant="sm" tone="neutral">
            Point camera at product barcode
          </Text>
        </div>
        <ModalCloseButton ref={keepLatePresses} label="Close scanner" onPress={onClose} />
      </header>
      <div className={styles.frame} />
      <footer className={styles.foot}>
        <p role="status">
          {state === 'scanned' ? 'Barcode scanned' : 'Position the barcode within the frame.'}
          <br />
          {state === 'scanned' ? (
            <LinkButton ref={keepLatePresses} onPress={() => setState('looking')}>
              Tap to scan again
            </LinkButton>
          ) : (
            'Scanning happens automatically.'
          )}
        </p>
        <Button ref={keepLatePresses} variant="secondary" title="Cancel" aria-label="Cancel scan" onPress={onClose} />
      </footer>
    </div>
  );
}
