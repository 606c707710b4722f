/*
 * Lets the user give a new product its one photo, from a file, the camera or the business's
 * gallery. Files and camera shots both pass through `keep`, which shrinks and checks them before
 * the form hears of them; a gallery picture goes to the form directly, with its id. The gallery is
 * offered only where the merchant is known.
 */
import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { ensureCameraPermissionWithRecovery } from '#platform/capabilities/permissions.ts';
import { pickImageFromCamera } from '#platform/capabilities/pickers.ts';
import { optimiseImageAsset } from '#platform/images/prepare-image.ts';
import { readUploadableImage } from '#services/catalog/images/cdn-upload.ts';
import { Button, PhotoField, Row, Stack, showInfo, useAction } from '#ui/index.ts';
import { ProductMediaPickerModal } from '../media/product-media-picker-modal.tsx';
import type { ChosenPhoto, ProductHome } from './product-form.ts';

/**
 * Used for the message only; the limit itself comes from `photo` holding a single value.
 */
const MAX_PHOTOS = 1;
const CAMERA_QUALITY = 0.55;

export function PhotoSlot({
  photo,
  home,
  onChange,
}: {
  photo: ChosenPhoto | null;
  home: ProductHome;
  onChange(photo: ChosenPhoto | null): void;
}) {
  const [browsing, setBrowsing] = useState(false);
  const [error, setError] = useState<string | null>(null);

  // Checked now, while another can be chosen, and not only when the product is saved.
  const keep = useAction(async (original: string) => {
    setError(null);
    try {
      const { uri } = await optimiseImageAsset(original, { source: 'create-product' });
      // Called for its error alone, and on the optimised file, since that is the one kept for the
      // upload.
      await readUploadableImage(uri);
      // Reached only when both steps succeed, so a bad picture leaves the earlier photo in place.
      // Without `mediaAssetId` the photo is later saved as a file of this device.
      onChange({ uri });
    } catch (failure) {
      setError(errorMessage(failure, 'That picture could not be read.'));
    }
  });

  const takePhoto = useAction(async () => {
    if (photo) return showInfo('Maximum Images', `You can only add up to ${MAX_PHOTOS} images per product`);
    try {
      // A refused permission or a capture without a picture gives a falsy value, and the action
      // ends without a message.
      const uri =
        (await ensureCameraPermissionWithRecovery()) && (await pickImageFromCamera({ quality: CAMERA_QUALITY }));
      // `keep` handles its own failures, so an unreadable picture shows at the field and not as a
      // camera error.
      if (uri) await keep.run(uri);
    } catch (failure) {
      console.error('Error taking photo:', failure);
      showInfo('Camera Error', 'Failed to capture photo');
    }
  });

  return (
    <Stack gap="sm">
      <PhotoField
        label="Photo"
        src={photo?.uri}
        busy={keep.busy}
        error={error}
        onPick={([file]) => keep.run(URL.createObjectURL(file))}
        onRemove={() => onChange(null)}
      />
      <Row wrap>
        <Button size="sm" variant="secondary" icon="camera-outline" title="Take photo" onPress={takePhoto.run} />
        {home.merchantId && (
          <Button
            size="sm"
            variant="secondary"
            icon="images-outline"
            title="From Image Gallery"
            onPress={() => setBrowsing(true)}
          />
        )}
      </Row>
      {browsing && home.merchantId && (
        <ProductMediaPickerModal
          merchantId={home.merchantId}
          storeId={home.storeId}
          onClose={() => setBrowsing(false)}
          onSelect={(asset) => {
            setBrowsing(false);
            setError(null);
            // The id decides how the photo is attached; the address serves the preview, and is the
            // source of the copy when the product has not reached the cloud.
            onChange({ uri: asset.image_url ?? asset.thumbnail_url ?? '', mediaAssetId: asset.id });
          }}
        />
      )}
    </Stack>
  );
}
