import { useEffect, useEffectEvent } from 'react';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { uploadChequePhoto } from '#services/customers/cheques/photo.ts';

/** Uploads the photo while the cheque is being typed. That of a cheque saved sooner, or offline, follows a sync. */
export function useChequePhotoUpload(photoUrl: string | null | undefined, onUploaded: (url: string) => void): void {
  const { isOnline } = useNetworkStatus();
  const replace = useEffectEvent(onUploaded);
  useEffect(() => {
    if (!isOnline || !photoUrl?.startsWith('data:')) return;
    let isCurrent = true;
    void uploadChequePhoto(photoUrl).then((url) => isCurrent && url && replace(url));
    return () => {
      isCurrent = false;
    };
  }, [photoUrl, isOnline]);
}
