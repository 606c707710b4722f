// Everything that lives beside the screens for the life of the page. An app-wide hook is a component that draws nothing.
import { type ComponentType, lazy, Suspense, useEffect, useState } from 'react';
import { SessionGate } from '#features/auth/lock/session-gate.tsx';
import { loadPatiently } from '#lib/async.ts';
import { noteFirstScreen } from '#platform/first-screen.ts';
import { useAddress } from '#platform/navigation.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { showErrorToast } from '#platform/toast.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOutletLaunchStore } from '#state/outlet-launch-store.ts';
import { useReportableErrorStore } from '#state/reportable-error-store.ts';
import { later, useIsAtWork } from '#ui/later.tsx';
import { ErrorBoundary } from './error-page.tsx';

/**
 * Takes the place of an overlay that could not load or threw while rendering. The effect shows the
 * toast once for each mount.
 */
function OverlayFailed(): null {
  useEffect(() => showErrorToast('A part of the app is not working. Please reload the page.'), []);
  return null;
}

/**
 * The name picks the export that `lazy` needs as `default`, and is the key in the arrays below;
 * `NoInfer` makes a module without that export a type error. With a boundary and a Suspense of its
 * own, an overlay that fails or is still loading leaves the others standing. Call it at module
 * level only: a lazy component made during a render would be a new type each time and lose its
 * state.
 */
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

const ReportableErrorModal = later(
  async () => (await import('#features/support/reportable-error-modal.tsx')).ReportableErrorModal,
  { needed: 'anywhere' },
);

/** Loaded on demand, to keep the sign-in's script small. */
const ALWAYS =
  isDesktopHost() && overlay('DesktopHostQuitConfirmModal', () => import('#features/desktop/quit-confirm-modal.tsx'));

/**
 * Building these elements loads nothing yet, as `lazy` calls its loader when the element first
 * renders. Off the desktop the last entry is false, which React skips.
 */
const SIGNED_IN = [
  overlay('OutletLaunchOverlay', () => import('./outlet-launch-overlay.tsx')),
  overlay('QuickFixAssistant', () => import('#features/support/quick-fix-assistant.tsx')),
  overlay('ForcedPasscodeChange', () => import('#features/auth/passcode/change-passcode-modal.tsx')),
  overlay('WorkspaceWatchers', () => import('#features/outlets/workspace-watchers.ts')),
  isDesktopHost() && overlay('DesktopTriggers', () => import('#features/sync/sync-provider.tsx')),
];

/**
 * SyncProvider comes from the same module as DesktopTriggers above, so on the desktop that module
 * may already be loaded before work begins.
 */
const AT_WORK = [
  overlay('SyncProvider', () => import('#features/sync/sync-provider.tsx')),
  overlay('MessagingWatchers', () => import('#features/messaging/messaging-watchers.ts')),
  overlay('ForceSyncShortcut', () => import('#features/till/shortcuts/force-sync-shortcut.ts')),
  overlay('PermissionDeniedModal', () => import('#features/auth/permission-denied-modal.tsx')),
  overlay('MultiInstanceWarning', () => import('#features/shared/multi-instance-warning.tsx')),
  overlay('WebCameraCaptureHost', () => import('#features/shared/web-camera-capture.tsx')),
  overlay('PrinterSetupPromptHost', () => import('#features/printing/setup/prompt-host.tsx')),
];

/** Signed in or not: where nobody can sign in, a newer version may be the mend. */
const UPDATES = overlay('UpdateOverlays', () => import('#features/updates/update-overlays.tsx'));
/**
 * Both hooks below let a state last this long before they act on it.
 */
const REST_AFTER_MS = 5000;

/** A workspace says itself when it stands. Other pages may be where somebody's way ends too. */
function useNoteArrival(signedIn: boolean): void {
  const signingIn = useAddress(({ pathname }) => pathname === '/auth/login');
  const opening = useOutletLaunchStore((launch) => launch.active);
  // If any of the three conditions changes within the five seconds, the effect's cleanup clears
  // the timer, so a page that is only passed through is not noted.
  const hasArrived = signedIn && !signingIn && !opening;
  useEffect(() => {
    if (!hasArrived) return;
    const timer = setTimeout(noteFirstScreen, REST_AFTER_MS);
    return () => clearTimeout(timer);
  }, [hasArrived]);
}

/**
 * Turns true after five seconds on end with nobody signed in and no sign-in loading. Nothing sets
 * it back, so after a later sign-in the update overlays stay mounted even while `isAtWork` is
 * false.
 */
function useStaysSignedOut(signedIn: boolean): boolean {
  const [stays, setStays] = useState(false);
  const signingIn = useAuthStore((state) => state.isLoading);
  useEffect(() => {
    if (signedIn || signingIn) return;
    const timer = setTimeout(setStays, REST_AFTER_MS, true);
    return () => clearTimeout(timer);
  }, [signedIn, signingIn]);
  return stays;
}

/**
 * The lazy overlays are the same element objects at every render, so React does not render them
 * again when only this component's state changes. Signing out unmounts the overlays of SIGNED_IN
 * and AT_WORK, along with the state they hold.
 */
export function AppOverlays() {
  const signedIn = useAuthStore((state) => state.user !== null);
  const isAtWork = useIsAtWork();
  const hasFailed = useReportableErrorStore((state) => state.visible);
  useNoteArrival(signedIn);
  const staysSignedOut = useStaysSignedOut(signedIn);
  return (
    <>
      <ReportableErrorModal visible={hasFailed} />
      {ALWAYS}
      {signedIn && SIGNED_IN}
      {signedIn && isAtWork && AT_WORK}
      {(isAtWork || staysSignedOut) && UPDATES}
      {/* Not lazy: a locked till must not show for one frame. */}
      <SessionGate />
    </>
  );
}
