/*
 * Plays a camera stream in a muted inline video and hands the element to the caller once its first
 * frame has loaded.
 */
import { useCallback } from 'react';

interface ViewfinderProps {
  stream: MediaStream;
  /** Once there is a picture. */
  onReady(video: HTMLVideoElement): void;
}

export function Viewfinder({ stream, onReady }: ViewfinderProps) {
  // Kept the same for a stream, since React detaches and attaches a ref again whenever its
  // function changes.
  const attach = useCallback(
    (video: HTMLVideoElement | null) => {
      if (video) video.srcObject = stream;
    },
    [stream],
  );
  return (
    <video
      ref={attach}
      aria-label="Camera view"
      autoPlay
      muted
      playsInline
      onLoadedData={(event) => onReady(event.currentTarget)}
    />
  );
}
