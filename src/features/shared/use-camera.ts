/*
 * Turns a camera on for a component and reports how that went as one `Camera` state. `turnOn`
 * fills `stream`, which `turnOff` shares, so that both the cleanup and a late answer can stop the
 * tracks.
 */
import { useEffect, useState } from 'react';

export type CameraFacing = 'environment' | 'user';

export type Camera =
  | { state: 'starting' }
  | { state: 'live'; stream: MediaStream; canFlip: boolean }
  | { state: 'refused' | 'unavailable' };

/** Keeps the camera on for as long as the component is mounted. */
export function useCamera(facing: CameraFacing): Camera {
  const [camera, setCamera] = useState<Camera>({ state: 'starting' });
  useEffect(() => {
    // One flag per run of the effect: after a flip, the answer for the old facing is stopped, not
    // shown.
    let wanted = true;
    let stream: MediaStream | undefined;
    const turnOff = () => {
      for (const track of stream?.getTracks() ?? []) track.stop();
    };

    async function turnOn(): Promise<Camera> {
      stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: facing, width: { ideal: 1920 } } });
      const devices = await navigator.mediaDevices.enumerateDevices();
      // Listed after the stream is granted, as a browser may name fewer devices before that.
      return { state: 'live', stream, canFlip: devices.filter(({ kind }) => kind === 'videoinput').length > 1 };
    }

    setCamera({ state: 'starting' });
    void turnOn()
      .catch((error: Error): Camera => ({ state: error.name === 'NotAllowedError' ? 'refused' : 'unavailable' }))
      // The user may have left while the browser was still asking for permission.
      .then((outcome) => (wanted ? setCamera(outcome) : turnOff()));
    return () => {
      wanted = false;
      turnOff();
    };
  }, [facing]);
  return camera;
}
