import { attempt } from '#lib/attempt.ts';
import { nowMs } from '#lib/time.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { isOnline } from '#platform/network.ts';
import { uploadProductImage } from '../catalog/images/cdn-upload.ts';

/** The photo's address on the CDN. Null offline and on any failure: no cheque waits for its photo. */
export async function uploadChequePhoto(uri: string): Promise<string | null> {
  if (!(await isOnline())) return null;
  const options = { fileName: `cheque-${nowMs()}.jpg`, folder: `${BUILD_SETTINGS.imageRootFolder}/cheques` };
  const upload = await attempt('[PaymentCheckout] The cheque photo was not uploaded', () =>
    uploadProductImage(uri, options),
  );
  return upload?.url ?? null;
}
