import { createSignal } from '#lib/signal.ts';

// A page has no camera screen of the system to open. Whoever wants a photo posts a request here, and the camera
// dialog, mounted once at the root, answers it.

interface WebCameraCapture {
  /** From 0 to 1. */
  quality?: number;
  resolve(imageUrl: string | null): void;
}

const changes = createSignal('[WebCamera]');
let pending: WebCameraCapture | null = null;

/** The address of the photo, or null when the user gave up or a newer request took over. */
export function requestWebCameraCapture({ quality }: { quality?: number } = {}): Promise<string | null> {
  pending?.resolve(null);
  return new Promise((resolve) => {
    pending = { quality, resolve };
    changes.emit();
  });
}

export function completeWebCameraCapture(imageUrl: string | null): void {
  if (!pending) return;
  pending.resolve(imageUrl);
  pending = null;
  changes.emit();
}

export const cancelWebCameraCapture = (): void => completeWebCameraCapture(null);

export const getPendingWebCameraCapture = (): WebCameraCapture | null => pending;

/** Tells when a request arrives or is answered. */
export const subscribeWebCameraCapture = changes.subscribe;
