import { ensureCameraPermissionWithRecovery } from '#platform/capabilities/permissions.ts';
import { pickImageFromCamera, pickImageFromGallery } from '#platform/capabilities/pickers.ts';

const LONGEST_SIDE = 900;
const QUALITY = 0.55;

/** Until it is uploaded the picture travels inside the cheque’s row, so it is made as small as still reads. */
export async function chequePhotoUrl(file: Blob): Promise<string> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, LONGEST_SIDE / Math.max(picture.width, picture.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(picture.width * scale);
  canvas.height = Math.round(picture.height * scale);
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return canvas.toDataURL('image/jpeg', QUALITY);
}

/** Null when nothing was chosen, or the camera is not allowed. */
export async function pickChequePhotoUri(source: 'camera' | 'gallery'): Promise<string | null> {
  if (source !== 'camera') return pickImageFromGallery();
  return (await ensureCameraPermissionWithRecovery()) ? pickImageFromCamera({ quality: 0.7 }) : null;
}
