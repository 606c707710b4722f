// A photo goes up at once and only its address is kept, so it needs a network.
import { useState } from 'react';
import { nowMs } from '#lib/time.ts';
import { errorMessage, firstText } from '#lib/values.ts';
import { pickImageFromCamera, pickImageFromGallery } from '#platform/capabilities/pickers.ts';
import { compressImageUnderCap } from '#platform/images/prepare-image.ts';
import { isOnline } from '#platform/network.ts';
import { uploadProductImage } from '#services/catalog/images/cdn-upload.ts';
import { MERCHANDISING_PHOTO_MAX } from '#services/field/activities/payloads.ts';
import { IconButton, Row, showAlert, showInfo, useAction } from '#ui/index.ts';
import styles from './activities.module.css';
import type { ActivityFormProps } from './activity-form.ts';

/**
 * `limit` is what the code enforces; `full` is the title and text shown when a further photo is
 * asked for.
 */
const KINDS = {
  merchandising: {
    title: 'Merchandising photo',
    filePrefix: 'visit',
    limit: MERCHANDISING_PHOTO_MAX,
    full: ['Photo limit', 'Add 1 or 2 photos.'],
  },
  feedback: {
    title: 'Feedback photo',
    filePrefix: 'feedback',
    limit: 1,
    full: ['Photo added', 'One photo is enough for this outcome.'],
  },
} as const;

const askToConnect = () => showInfo('Connect to upload', 'Photos upload when you are online. Connect and try again.');

/**
 * The caller gets the addresses for its payload and should hold back saving while `uploading`,
 * since a photo has no address until its upload ends.
 */
export function useActivityPhotos(kind: keyof typeof KINDS, { visitId, online }: ActivityFormProps) {
  const { title, filePrefix, limit, full } = KINDS[kind];
  const [urls, setUrls] = useState<readonly string[]>([]);

  const upload = useAction(async (source: 'camera' | 'gallery') => {
    // Asked again although `add` looked at `online`, because the network may have gone while the
    // menu was open.
    if (!(await isOnline())) return askToConnect();
    if (urls.length >= limit) return showInfo(full[0], full[1]);
    try {
      const picked = await (source === 'camera' ? pickImageFromCamera({ quality: 0.8 }) : pickImageFromGallery());
      // Closing the picker without a photo is no failure, so it ends without a message.
      if (!picked) return;
      const { uri } = await compressImageUnderCap(picked, { source });
      // The visit's first 8 characters and the time in milliseconds tell files apart: visit
      // "3f2a9c1b-77" gives "visit-3f2a9c1b-", the time and ".jpg".
      const fileName = `${filePrefix}-${visitId.slice(0, 8)}-${nowMs()}.jpg`;
      const uploaded = await uploadProductImage(uri, { tags: [kind, visitId], fileName });
      // Either a full address or a path will do; with neither there is nothing to save, so it
      // counts as a failed upload.
      const url = firstText(uploaded.url, uploaded.path);
      if (!url) throw new Error('Upload returned no URL');
      // Works on the list as it is when the upload ends, so a photo removed meanwhile does not
      // come back. The cut keeps the limit even then.
      setUrls((held) => [...held, url].slice(0, limit));
    } catch (error) {
      showInfo('Upload failed', errorMessage(error, 'Could not upload photo'));
    }
  });

  function add(): void {
    if (!online) askToConnect();
    else
      showAlert(title, 'Add a store photo', [
        { text: 'Take photo', onPress: () => upload.run('camera') },
        { text: 'Choose photo', onPress: () => upload.run('gallery') },
        { text: 'Cancel', style: 'cancel' },
      ]);
  }

  // Takes the address out of the form only; the uploaded file is not touched here.
  const remove = (url: string) => setUrls((held) => held.filter((each) => each !== url));

  return { urls, add, remove, uploading: upload.busy, isFull: urls.length >= limit };
}

/**
 * Photos are removed by address, not by position, so the numbers in the labels may shift after a
 * removal.
 */
export const PhotoThumbs = ({ urls, onRemove }: { urls: readonly string[]; onRemove(url: string): void }) =>
  urls.length > 0 && (
    <Row gap="sm">
      {urls.map((url, index) => (
        <div key={url} className={styles.photo}>
          <img src={url} alt={`Shop, ${index + 1} of ${urls.length}`} className={styles.thumb} />
          <IconButton icon="close" label={`Remove photo ${index + 1}`} onPress={() => onRemove(url)} />
        </div>
      ))}
    </Row>
  );
