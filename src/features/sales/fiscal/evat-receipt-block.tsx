/*
 * Draws the E-VAT part of a receipt: banner, stamp lines, and either a QR code or the pending
 * notice. The view decides which of the two stands there, and where it allows a preview, a press
 * switches between them.
 */
import { useMemo, useState } from 'react';
import { attemptSync } from '#lib/attempt.ts';
import { qrDataUrl } from '#lib/qr.ts';
import {
  EVAT_PENDING_BANNER,
  EVAT_PREVIEW_PENDING_HINT,
  EVAT_PREVIEW_QR_HINT,
  type EvatReceiptView,
  nextSimulatorPreviewDisplay,
  type SimulatorPreviewDisplay,
} from '#services/sales/fiscal/evat-view.ts';
import { Pressable, Text } from '#ui/index.ts';
import styles from './evat-receipt-block.module.css';

export function EvatQrCode({ payload, size = 140 }: { payload: string; size?: number }) {
  // Encoded again only when the payload or size changes, not on each render.
  const source = useMemo(() => attemptSync('[Fiscal] No QR code:', () => qrDataUrl(payload, size)), [payload, size]);
  if (!source)
    return (
      <Text variant="sm" tone="danger">
        This stamp is too long for a QR code.
      </Text>
    );
  return <img className={styles.qr} src={source} width={size} height={size} alt="EVAT QR" />;
}

function Block({ view }: { view: EvatReceiptView }) {
  // Lives as long as this mount. The key given by EvatReceiptBlock holds kind, toggle and payload,
  // so a change in any of them starts again from 'qr'.
  const [shown, setShown] = useState<SimulatorPreviewDisplay>('qr');
  // A stamp of kind 'pending' stays so whatever was pressed. For others the pressed state counts
  // only if the view has a preview toggle.
  const isPending = view.kind === 'pending' || (view.previewToggle && shown === 'pending');
  // A view that isn't pending and has no payload gets no face at all, just its lines.
  const face = isPending ? (
    <Text variant="sm" weight="semiBold" tone="warning">
      {view.pendingBanner ?? EVAT_PENDING_BANNER}
    </Text>
  ) : (
    view.qrPayload && <EvatQrCode payload={view.qrPayload} />
  );
  return (
    <section aria-label="E-VAT" className={styles.block}>
      {view.simulatorBanner && (
        <Text variant="sm" weight="semiBold" tone="warning">
          {view.simulatorBanner}
        </Text>
      )}
      {!isPending && (
        <div className={styles.lines}>
          {view.blockLines.map((line) => (
            <p key={line}>{line}</p>
          ))}
        </div>
      )}
      {view.previewToggle ? (
        <Pressable className={styles.toggle} onPress={() => setShown(nextSimulatorPreviewDisplay)}>
          {face}
          <Text variant="xs" tone="muted">
            {isPending ? EVAT_PREVIEW_PENDING_HINT : EVAT_PREVIEW_QR_HINT}
          </Text>
        </Pressable>
      ) : (
        face
      )}
    </section>
  );
}

/** The stamp of a receipt on screen. Each new stamp starts on its QR code. */
export const EvatReceiptBlock = ({ view }: { view: EvatReceiptView }) =>
  view.kind === 'off' ? null : <Block key={`${view.kind}:${view.previewToggle}:${view.qrPayload}`} view={view} />;
