/*
 * Shows a product's pictures as tiles and lets an editor add, retry or remove them and choose the
 * primary one. Stored photo rows come from the loaded details and waiting uploads from the image
 * queue; a photo that is in both is drawn once, as its queue entry. Changes to stored photos go
 * through `usePhotoActions`, while retrying or removing a waiting upload goes to the queue. Each
 * control that changes something depends on `mayEdit`, and each removal asks first.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { pendingLocalImagePath } from '#platform/images/image-paths.ts';
import type { ProductImageRow } from '#services/catalog/images/image-rows.ts';
import { isPrimaryPhoto } from '#services/catalog/images/product-photos.ts';
import { describeQueuedUpload } from '#services/catalog/images/upload-words.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import {
  Button,
  confirm,
  IconButton,
  ProductImage,
  Row,
  StatusBadge,
  showActionSheet,
  showInfo,
  Text,
} from '#ui/index.ts';
import { useImageUploadQueue } from '../form/use-image-upload-queue.ts';
import { ProductWorkspaceCard, WorkspaceFooterButton } from '../form/workspace-card.tsx';
import { ProductMediaPickerModal } from '../media/product-media-picker-modal.tsx';
import styles from './product-detail.module.css';
import { usePhotoActions } from './use-photo-actions.ts';

/**
 * The fixed `alt`, `fit` and `style` come after the spread, so a caller that passes them cannot
 * change how the tiles look.
 */
const Tile = ({ children, ...image }: ComponentProps<typeof ProductImage> & { children: ReactNode }) => (
  <li className={styles.tile}>
    <ProductImage {...image} alt="Product photo" fit="contain" style={{ width: '100%', height: 132 }} />
    {children}
  </li>
);

export function PhotosCard({ details, mayEdit }: { details: ProductDetails; mayEdit: boolean }) {
  const { product, photos, storeId, merchantId } = details;
  const { queuedUploads, retryUpload, removeUpload } = useImageUploadQueue({ productId: product.id });
  const actions = usePhotoActions(product);
  const [picking, setPicking] = useState(false);

  // Builds a press handler and runs nothing yet. `act` is called only after a yes, and its result
  // is awaited, so a promise it returns stays part of the handler's own.
  const afterAsking = (title: string, act: () => unknown) => async () => {
    if (await confirm(title, 'This cannot be undone.', { confirmText: 'Remove', destructive: true })) await act();
  };

  // The image gallery is offered only with a `merchantId`, which the picker cannot do without; the
  // modal below is held back by the same test.
  const chooseSource = () =>
    showActionSheet('Add Product Image', 'Choose how to capture this product photo.', [
      { text: 'Camera', onPress: () => actions.add('camera') },
      { text: 'Device Gallery', onPress: () => actions.add('gallery') },
      ...(merchantId ? [{ text: 'From Image Gallery', onPress: () => setPicking(true) }] : []),
      { text: 'Cancel', style: 'cancel' },
    ]);

  // Yields false without the right to edit, which React draws as nothing, so the tiles can place
  // it without a check of their own.
  const removeButton = (act: () => unknown) =>
    mayEdit && (
      <IconButton icon="trash-outline" label="Remove photo" onPress={afterAsking('Remove this photo?', act)} />
    );

  // The badge and the star share one place, so the primary photo cannot be made primary again. One
  // waiting upload of this product disables the star on every stored photo, not just on its own.
  const photoTile = (photo: ProductImageRow) => (
    <Tile
      key={photo.id}
      imageUrl={photo.image_url}
      thumbnailUrl={photo.image_thumbnail_url}
      localPath={pendingLocalImagePath(photo.image_path)}
    >
      <Row justify="space-between">
        {isPrimaryPhoto(product, photo) ? (
          <StatusBadge label="Primary" tone="primary" />
        ) : (
          // The new order names every photo, and the cloud does not know one that still waits.
          mayEdit && (
            <IconButton
              icon="star-outline"
              label="Make primary"
              title="Make primary"
              disabled={queuedUploads.length > 0}
              onPress={() => actions.makePrimary(photo)}
            />
          )
        )}
        {removeButton(() => actions.handleDeleteImage(photo))}
      </Row>
    </Tile>
  );

  // A waiting photo is a row and a queue entry at once.
  const stored = photos.filter(({ id }) => !queuedUploads.some(({ imageId }) => imageId === id));
  // True when the product has an image URL that belongs to none of the photo rows. The test runs
  // on `photos`, not on `stored`: a primary photo that still waits is missing from `stored`, and
  // would be drawn twice, here and from the queue.
  const hasLonePicture = Boolean(product.image_url) && !photos.some((photo) => isPrimaryPhoto(product, photo));
  // Three rows, one of which also waits in the queue, give 2 stored and 1 queued, so 3 and not 4.
  // A lone picture adds 1, which keeps the empty text away when it is all there is.
  const count = stored.length + queuedUploads.length + Number(hasLonePicture);

  // The two removals have separate conditions: a product with a lone picture and no photo rows is
  // offered "Remove primary" but not "Remove all".
  const footer = mayEdit && (
    <>
      {product.image_url && (
        <WorkspaceFooterButton
          label="Remove primary"
          disabled={actions.busy}
          onPress={afterAsking('Remove the primary image?', actions.handleDeletePrimaryImage)}
        />
      )}
      {photos.length > 0 && (
        <WorkspaceFooterButton
          label="Remove all"
          disabled={actions.busy}
          onPress={afterAsking('Remove all photos?', actions.handleWipeAllImages)}
        />
      )}
      <WorkspaceFooterButton icon="camera-outline" label="Add photo" loading={actions.busy} onPress={chooseSource} />
    </>
  );

  return (
    <ProductWorkspaceCard title="Photos" defaultExpanded footer={footer}>
      {count === 0 && <Text tone="muted">No photo yet. The till shows the product's initials.</Text>}
      <ul className={styles.tiles}>
        {hasLonePicture && (
          <Tile imageUrl={product.image_url} thumbnailUrl={product.image_thumbnail_url}>
            <StatusBadge label="Primary" tone="primary" />
          </Tile>
        )}
        {stored.map(photoTile)}
        {queuedUploads.map((upload) => {
          const { badge, detail } = describeQueuedUpload(upload);
          // Only a failed upload can be tried again, but a waiting one can be removed in any
          // state. That removal reports its own failure, because `afterAsking` only awaits it and
          // shows nothing.
          const failed = upload.status === 'failed';
          return (
            <Tile key={upload.id} localPath={upload.localUri}>
              <StatusBadge label={badge} tone={failed ? 'danger' : 'neutral'} />
              <Text variant="xs" tone="muted">
                {detail}
              </Text>
              <Row justify="flex-end">
                {failed && mayEdit && (
                  <Button size="sm" variant="secondary" title="Retry" onPress={() => retryUpload(upload.id)} />
                )}
                {removeButton(() => removeUpload(upload.id).catch(() => showInfo('Error', 'Failed to delete image.')))}
              </Row>
            </Tile>
          );
        })}
      </ul>
      {picking && merchantId && (
        <ProductMediaPickerModal
          merchantId={merchantId}
          storeId={storeId}
          onClose={() => setPicking(false)}
          onSelect={(asset) => {
            // Closing comes first, so the picker does not stay up while the chosen picture is
            // being attached.
            setPicking(false);
            void actions.attach(asset);
          }}
        />
      )}
    </ProductWorkspaceCard>
  );
}
