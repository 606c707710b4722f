import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { DesktopHostQuitConfirmModal } from '#features/desktop/quit-confirm-modal.tsx';
import { MultiInstanceWarning } from '#features/shared/multi-instance-warning.tsx';
import { WebCameraCaptureHost } from '#features/shared/web-camera-capture.tsx';

// Loaded into the kit's page: mounts what the app's root mounts, and hands the test the ways to raise each.

export { pickImageFromCamera } from '#platform/capabilities/pickers.ts';
export { optimiseImageAsset } from '#platform/images/prepare-image.ts';
export { initializeSingleInstance } from '#platform/tabs/single-instance.ts';
export { useDesktopHostQuitConfirmStore } from '#services/desktop/quit-confirm-store.ts';
export { buildQuitConfirmReasons } from '#services/desktop/quit-reasons.ts';

createRoot(document.body.appendChild(document.createElement('div'))).render(
  <StrictMode>
    <DesktopHostQuitConfirmModal />
    <WebCameraCaptureHost />
    <MultiInstanceWarning />
  </StrictMode>,
);
