/*
 * Ties the shared upload queue to React. The queue owns the uploads, and the hook keeps no copy:
 * each queue event or finished action bumps a counter, and the render that follows reads the queue
 * afresh. The queue is loaded and listened to once per mount, and the listener is removed on
 * unmount.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { ImageUploadItem } from '#services/catalog/images/upload-items.ts';
import { type ImageUploadEvent, imageUploadQueue as queue } from '#services/catalog/images/upload-queue.ts';

interface UploadQueueOptions {
  productId?: string | null;
  onUploadComplete?(upload: ImageUploadItem): void;
  onUploadFailed?(upload: ImageUploadItem): void;
}

/** Follows the photos of one product that are still on their way up. */
export function useImageUploadQueue({ productId, onUploadComplete, onUploadFailed }: UploadQueueOptions = {}) {
  // The number itself is never read; changing it is what makes React render again.
  const [, setReadings] = useState(0);
  // Follows the latest event of the queue, without narrowing it to `productId`.
  const [isUploading, setUploading] = useState(false);
  const readAgain = () => setReadings((count) => count + 1);

  const onLoaded = useEffectEvent(readAgain);
  // As an effect event it calls the callbacks of the latest render, although the listener is
  // attached only once.
  const onEvent = useEffectEvent(({ id, status }: ImageUploadEvent) => {
    readAgain();
    setUploading(status === 'uploading');
    const upload = queue.getUploadStatus(id);
    if (upload && status === 'completed') onUploadComplete?.(upload);
    if (upload && status === 'failed') onUploadFailed?.(upload);
  });
  useEffect(() => {
    void queue.load().then(() => onLoaded());
    return queue.addListener((event) => onEvent(event));
  }, []);

  // Wraps a queue action so that the list is read again once it settles. `finally` covers failure
  // too, and the rejection still reaches the caller.
  const thenRead =
    <Argument, Result>(act: (argument: Argument) => Promise<Result>) =>
    (argument: Argument) =>
      act(argument).finally(readAgain);

  // Without a product, as before it is first saved, the list is empty and the queue isn't asked.
  const queuedUploads = productId ? queue.getUploadsForProduct(productId) : [];
  return {
    queuedUploads,
    pendingUploads: queuedUploads.filter(({ status }) => status === 'pending'),
    isUploading,
    getUploadStatus: queue.getUploadStatus,
    enqueueImage: thenRead(queue.enqueue),
    retryUpload: thenRead(queue.retry),
    removeUpload: thenRead(queue.removeFromQueue),
  };
}
