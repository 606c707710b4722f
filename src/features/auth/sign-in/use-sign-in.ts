import { useEffect, useState } from 'react';
import { preloadRoute } from '#features/shell/routing/routes.ts';
import { attempt } from '#lib/attempt.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { MISSING_FILE } from '#lib/worker-failure.ts';
import { showInfo } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { readPendingStoreLogin } from '#services/auth/sign-in/pending-store-login.ts';
import { holdGuard } from '#services/navigation/guard-hold.ts';
import { CONTROL_CENTRE_HOME_HREF, OUTLET_PICKER_HREF, REGISTER_HREF } from '#services/navigation/paths.ts';
import type { StoreMembershipSummary } from '#services/navigation/post-login.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { settlePasscodeRotation } from '../passcode/forced-change.ts';
import type { Credentials, Refusal } from './attempts.ts';

const loadAttempts = () =>
  import('./attempts.ts').catch((cause) => {
    throw new UserError(MISSING_FILE, { cause });
  });
const loadWayIn = () => import('#services/outlets/entry/way-in.ts');
export const loadStoreCards = () => import('./store-cards.tsx');

/**
 * Fetched while the six digits are typed. On a slow line the register comes last: nobody gets there before the database
 * is here, which takes longest.
 */
export async function loadAhead(): Promise<void> {
  await (await loadWayIn()).databaseArrives();
  // They are shown when a download fails, and then the line may be gone.
  void attempt('[LoginScreen] Could not load the outlets ahead', loadStoreCards);
  preloadRoute(REGISTER_HREF);
}

function openOutletPicker(): void {
  const offline = readPendingStoreLogin()?.offline ? '1' : undefined;
  router.replace({ pathname: OUTLET_PICKER_HREF, params: { variant: 'login', offline } });
}

/** From the passcode's last digit to the first screen of work. */
export function useSignIn() {
  const [progress, setProgress] = useState<string | null>(null);
  const [refusal, setRefusal] = useState<(Refusal & { close(): void }) | null>(null);
  const [goOffline, setGoOffline] = useState<() => void>();
  const [listed, setListed] = useState<StoreMembershipSummary[]>([]);
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated);
  /** Offered when the outlet did not open by itself. */
  const stores = isAuthenticated ? listed : [];

  // The route guard would otherwise open an outlet that has not been downloaded.
  const underWay = progress !== null || stores.length > 0;
  useEffect(() => (underWay ? holdGuard() : undefined), [underWay]);

  async function refuse(dialog: Refusal): Promise<void> {
    await new Promise<void>((close) => setRefusal({ ...dialog, close }));
    setRefusal(null);
  }

  async function run(message: string, work: () => Promise<void>): Promise<void> {
    setProgress(message);
    await work().catch((error) => showInfo('Error', errorMessage(error)));
    setProgress(null);
  }

  const signIn = (credentials: Credentials) =>
    run('Signing in…', async () => {
      const { attemptSignIn } = await loadAttempts();
      const outcome = await attemptSignIn(credentials, refuse, (leave) => setGoOffline(() => leave));
      if (outcome === 'refused') return;
      if (outcome === 'choose-outlet') return openOutletPicker();
      if (!(await settlePasscodeRotation(credentials.passcode))) return;
      if (outcome === 'signed-in-to-business') return router.replace(CONTROL_CENTRE_HOME_HREF);
      setProgress('Preparing your store…');
      await (await loadWayIn()).routeAfterSignIn({ onProgress: setProgress, onStuck: setListed });
    });

  const enterStore = (store: StoreMembershipSummary) =>
    run('Checking local snapshot…', async () => {
      await (await loadWayIn()).handleEnterStore(store, setProgress);
    });

  return { progress, refusal, stores, goOffline, signIn, enterStore };
}
