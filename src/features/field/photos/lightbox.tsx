/*
 * Shows a shelf photo, either as an image with an offline fallback or enlarged in a full-screen
 * modal with its caption, details and link. The modal draws its picture through the same photo
 * component, so a failed load is handled alike in both.
 */
import { useState } from 'react';
import { cx, Icon, IconButton, Modal, Text } from '#ui/index.ts';
import { type NamedPhoto, shelfPhotosCaption, shelfPhotosMetaLine } from './photo-labels.ts';
import styles from './photos.module.css';

/** Photos are not kept on the device, so offline a glyph holds their place. */
export function ShelfPhoto({ url, alt = '', className }: { url: string; alt?: string; className?: string }) {
  // Keeping the failed URL and not a flag lets a new photo try to load: if a.jpg failed and the
  // prop becomes b.jpg, the two differ and the image is drawn again.
  const [failedUrl, setFailedUrl] = useState('');
  return (
    <span className={cx(styles.photo, className)}>
      {failedUrl === url ? (
        <Icon name="cloud-offline-outline" size={24} />
      ) : (
        <img src={url} alt={alt} loading="lazy" onError={() => setFailedUrl(url)} />
      )}
    </span>
  );
}

/**
 * A null photo means closed, so the parent's state alone decides. The time of recording is
 * preferred over the business date for the details.
 */
export function MerchandisingPhotoLightbox({ photo, onClose }: { photo: NamedPhoto | null; onClose(): void }) {
  if (!photo) return null;
  const caption = shelfPhotosCaption(photo);
  return (
    <Modal visible placement="full" aria-label={caption} className={styles.lightbox} onClose={onClose}>
      <IconButton className={styles.close} icon="close" label="Close photo" onPress={onClose} />
      <ShelfPhoto url={photo.photoUrl} alt={`Merchandising photo at ${caption}`} className={styles.whole} />
      <div className={styles.words}>
        <Text as="h2" variant="lg" weight="bold">
          {caption}
        </Text>
        <Text as="p">{shelfPhotosMetaLine(photo, photo.recordedAt || photo.businessDate)}</Text>
        <a href={photo.photoUrl} target="_blank" rel="noreferrer">
          <Text variant="sm" lines={2}>
            {photo.photoUrl}
          </Text>
        </a>
      </div>
    </Modal>
  );
}
