/*
 * Takes a photo with the device's camera inside a sheet, or lets somebody pick a picture where no
 * camera can be used. The host follows the pending capture request and shows the sheet for as long
 * as there is one. The camera hook supplies the stream, the viewfinder reports its video element
 * once a frame has loaded, and the shutter draws from that element. Both ways end by completing
 * the request with the picture, while closing the sheet cancels it.
 */
import { useState, useSyncExternalStore } from 'react';
import {
  cancelWebCameraCapture,
  completeWebCameraCapture,
  getPendingWebCameraCapture,
  subscribeWebCameraCapture,
} from '#platform/capabilities/camera-capture.ts';
import { openAppPermissionSettings, PERMISSION_COPY } from '#platform/capabilities/permissions.ts';
import { pickImageFromGallery } from '#platform/capabilities/pickers.ts';
import { Banner, Button, IconButton, Sheet, Spinner, showErrorToast } from '#ui/index.ts';
import { type CameraFacing, useCamera } from './use-camera.ts';
import { Viewfinder } from './viewfinder.tsx';
import styles from './web-camera-capture.module.css';

function takePhoto(video: HTMLVideoElement, quality?: number): void {
  // The canvas takes the video's own pixel size, not the size it has on the screen, so the photo
  // keeps the stream's resolution.
  const canvas = Object.assign(document.createElement('canvas'), {
    width: video.videoWidth,
    height: video.videoHeight,
  });
  canvas.getContext('2d')?.drawImage(video, 0, 0);
  // `toBlob` gives null when the image cannot be encoded. The request then stays pending, so the
  // button can be pressed again.
  const finish = (photo: Blob | null) =>
    photo
      ? completeWebCameraCapture(URL.createObjectURL(photo))
      : showErrorToast('Could not take the photo. Try again.');
  canvas.toBlob(finish, 'image/jpeg', quality);
}

async function chooseFileInstead(): Promise<void> {
  const picture = await pickImageFromGallery();
  // Without a picture from the picker nothing is completed, and the sheet stays open for another
  // choice.
  if (picture) completeWebCameraCapture(picture);
}

function NoCamera({ refused }: { refused: boolean }) {
  const { title, message } = PERMISSION_COPY.camera;
  const help = <Button size="sm" variant="outline" title="Open Settings" onPress={openAppPermissionSettings} />;
  return refused ? (
    <Banner tone="warning" title={title} action={help}>
      {message}
    </Banner>
  ) : (
    <Banner tone="warning" title="No camera available">
      Connect a camera, or close the app that is using it, and try again.
    </Banner>
  );
}

function WebCameraCaptureModal({ quality }: { quality?: number }) {
  const [facing, setFacing] = useState<CameraFacing>('environment');
  const [video, setVideo] = useState<HTMLVideoElement | null>(null);
  const camera = useCamera(facing);
  const failed = camera.state === 'refused' || camera.state === 'unavailable';

  function flip() {
    // The element belonged to the stream being given up. Clearing it disables the shutter until
    // the other camera's first frame has loaded.
    setVideo(null);
    setFacing(facing === 'user' ? 'environment' : 'user');
  }

  const next = failed ? (
    <Button size="lg" icon="image-outline" title="Choose a picture instead" onPress={chooseFileInstead} />
  ) : (
    <Button
      size="lg"
      icon="camera-outline"
      title="Take photo"
      disabled={!video}
      onPress={() => video && takePhoto(video, quality)}
    />
  );
  const canFlip = camera.state === 'live' && camera.canFlip;
  return (
    <Sheet
      visible
      title="Take a photo"
      width={640}
      onClose={cancelWebCameraCapture}
      actions={canFlip && <IconButton icon="camera-reverse-outline" label="Switch camera" onPress={flip} />}
      footer={next}
    >
      {failed ? (
        <NoCamera refused={camera.state === 'refused'} />
      ) : (
        <div className={styles.frame}>
          {camera.state === 'live' ? (
            <Viewfinder stream={camera.stream} onReady={setVideo} />
          ) : (
            <Spinner size={28} label="Starting the camera" />
          )}
        </div>
      )}
    </Sheet>
  );
}

/** Mounted once at the root: shows the camera while somebody waits for a photo. */
export function WebCameraCaptureHost() {
  const request = useSyncExternalStore(subscribeWebCameraCapture, getPendingWebCameraCapture);
  return request && <WebCameraCaptureModal quality={request.quality} />;
}
