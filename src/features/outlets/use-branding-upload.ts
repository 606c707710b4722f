import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { type BrandingKind, pickStoreBrandingImage, uploadStoreBrandingAsset } from '#services/outlets/branding.ts';
import { showInfo, useAction } from '#ui/index.ts';

/** Has a picture of the storefront chosen and uploads it. `preview` stands in for it until the cloud has it. */
export function useBrandingUpload(storeId: string, onUploaded: (kind: BrandingKind, url: string) => void) {
  const [uploading, setUploading] = useState<{ kind: BrandingKind; preview?: string }>();
  const choose = useAction(async (kind: BrandingKind) => {
    setUploading({ kind });
    try {
      const preview = await pickStoreBrandingImage(kind);
      if (!preview) return;
      setUploading({ kind, preview });
      onUploaded(kind, await uploadStoreBrandingAsset(storeId, kind, preview));
    } catch (error) {
      showInfo('Upload failed', errorMessage(error, 'Could not upload image.'));
    } finally {
      setUploading(undefined);
    }
  });
  return { uploading, choose };
}
