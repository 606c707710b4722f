/*
 * Shows one shelf photo over the full screen, with the customer, the rep and the time above it.
 */
import type { ShelfPhotoTile } from '#services/field/reports/activity-rows.ts';
import { Modal, ModalCloseButton, Row, Stack, Text } from '#ui/index.ts';

interface LightboxProps {
  photo?: Pick<ShelfPhotoTile, 'photoUrl' | 'customerName' | 'agentName' | 'recordedAt'> | null;
  onClose(): void;
}

/**
 * The caller opens and closes it through `photo` alone: null or nothing renders no modal, and
 * `onClose` has to clear it.
 */
export function MerchandisingPhotoLightbox({ photo, onClose }: LightboxProps) {
  if (!photo) return null;
  // A missing rep name or time is left out together with its dot. `minHeight: 0` lets a tall photo
  // shrink to the space left instead of pushing past the screen.
  return (
    <Modal visible placement="full" aria-label="Shelf photo" onClose={onClose}>
      <Stack padding="lg" style={{ height: '100%', background: 'var(--background)' }}>
        <Row justify="space-between">
          <div>
            <Text as="h2" weight="bold">
              {photo.customerName}
            </Text>
            <Text as="p" variant="sm" tone="muted">
              {[photo.agentName, photo.recordedAt].filter(Boolean).join(' · ')}
            </Text>
          </div>
          <ModalCloseButton label="Close photo" onPress={onClose} />
        </Row>
        <img
          src={photo.photoUrl}
          alt={`Shelf at ${photo.customerName}`}
          style={{ flex: 1, minHeight: 0, width: '100%', objectFit: 'contain' }}
        />
      </Stack>
    </Modal>
  );
}
