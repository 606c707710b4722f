// Everything that lives beside the screens for the life of the page. An app-wide hook is a component that draws nothing.
import { type ComponentType, lazy, Suspense, useEffect, useState } from 'react';
import { SessionGate } from '#features/auth/lock/session-gate.tsx';
import { loadPatiently } from '#lib/async.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { showErrorToast } from '#platform/toast.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { ErrorBoundary } from './error-page.tsx';

function OverlayFailed(): null {
  useEffect(() => showErrorToast('A part of the app is not working. Please reload the page.'), []);
  return null;
}

function overlay<Name extends string>(name: Name, load: () => Promise<Record<NoInfer<Name>, ComponentType>>) {
  const Overlay = lazy<ComponentType>(async () => ({ default: (await loadPatiently(load))[name] }));
  return (
    <ErrorBoundary key={name} fallback={<OverlayFailed />}>
      <Suspense>
        <Overlay />
      </Suspense>
    </ErrorBoundary>
  );
}

/** Loaded on demand, to keep the sign-in's script small. */
const ALWAYS = [
  overlay('ReportableErrorModal', () => import('#features/support/reportable-error-modal.tsx')),
  isDesktopHost() && overlay('DesktopHostQuitConfirmModal', () => import('#features/desktop/quit-confirm-modal.tsx')),
];

const SIGNED_IN = [
  overlay('WorkspaceWatchers', () => import('#features/outlets/workspace-watchers.ts')),
  overlay('SyncProvider', () => import('#features/sync/sync-provider.tsx')),
  overlay('MessagingWatchers', () => import('#features/messaging/messaging-watchers.ts')),
  overlay('ForceSyncShortcut', () => import('#features/till/shortcuts/force-sync-shortcut.ts')),
  overlay('ForcedPasscodeChange', () => import('#features/auth/passcode/change-passcode-modal.tsx')),
  overlay('PermissionDeniedModal', () => import('#features/auth/permission-denied-modal.tsx')),
  overlay('QuickFixAssistant', () => import('#features/support/quick-fix-assistant.tsx')),
  overlay('OutletLaunchOverlay', () => import('./outlet-launch-overlay.tsx')),
  overlay('MultiInstanceWarning', () => import('#features/shared/multi-instance-warning.tsx')),
  overlay('WebCameraCaptureHost', () => import('#features/shared/web-camera-capture.tsx')),
  overlay('PrinterSetupPromptHost', () => import('#features/printing/setup/prompt-host.tsx')),
];

/** Signed in or not: where nobody can sign in, a newer version may be the mend. */
const UPDATES = overlay('UpdateOverlays', () => import('#features/updates/update-overlays.tsx'));
/** Until then the line belongs to the first screen. */
const REST_AFTER_MS = 5000;

export function AppOverlays() {
  const signedIn = useAuthStore((state) => state.user !== null);
  const [isAtRest, setAtRest] = useState(false);
  if (signedIn && !isAtRest) setAtRest(true);
  useEffect(() => {
    const timer = setTimeout(setAtRest, REST_AFTER_MS, true);
    return () => clearTimeout(timer);
  }, []);
  return (
    <>
      {ALWAYS}
      {signedIn && SIGNED_IN}
      {isAtRest && UPDATES}
      {/* Not lazy: a locked till must not show for one frame. */}
      <SessionGate />
    </>
  );
}
