import { isOdStaffEmbedRequest, isOdStaffSessionActive } from '#services/auth/console-session.ts';
import { deviceAuthRequiresWall } from '#services/auth/devices/device-denial.ts';
import { CONTROL_CENTRE_HOME_HREF, isAuthOnboardingScreen, isWithin } from '#services/navigation/paths.ts';
import type { DeviceAuthStatus } from '#state/auth-store.ts';
import { isAuthRoute, isTabRoute, type Route } from './route-table.ts';

type Place = Pick<Route, 'segments' | 'path'>;

interface Visitor {
  isAuthenticated: boolean;
  user?: { must_complete_profile?: boolean } | null;
  selectedStore: { id: string; awaitsDownload?: boolean } | null;
  deviceAuthStatus?: DeviceAuthStatus | null;
}

export type Landing = 'workspace' | 'no-outlet' | 'signed-out' | 'device-wall' | 'sign-up';

/** These two routes only redirect. */
const isForwarder = ({ segments }: Place) => segments.length === 0 || segments[0] === '+not-found';

const isWalled = ({ selectedStore, deviceAuthStatus: device }: Visitor) =>
  selectedStore !== null && device?.storeId === selectedStore.id && deviceAuthRequiresWall(device);

/** Business screens and the outlet picker don't depend on the open outlet. */
const isOutletRoute = (route: Place) =>
  !isAuthRoute(route) &&
  !isForwarder(route) &&
  ![CONTROL_CENTRE_HOME_HREF, '/switch-store'].some((base) => isWithin(route.path, base));

/** Among the sign-up's addresses, the steps of somebody who has signed in. */
const STEPS_OF_USERS = ['store-confirmation', 'passcode-setup', 'warehouse-setup'];

const isOpenToStrangers = (route: Place) =>
  isForwarder(route) || (isAuthRoute(route) && !STEPS_OF_USERS.includes(route.segments[1] ?? ''));

/** Where the visitor is sent from this route; null when they may stay. */
export function landingFor(route: Place, visitor: Visitor): Landing | null {
  const { isAuthenticated } = visitor;
  // Back during a sign-up must not lead into an empty till.
  const selectedStore = visitor.selectedStore?.awaitsDownload ? null : visitor.selectedStore;
  if (!isAuthenticated) return isOpenToStrangers(route) ? null : 'signed-out';
  // Without a passcode the owner could not sign in again.
  if (visitor.user?.must_complete_profile && !selectedStore && !isAuthRoute(route)) return 'sign-up';
  if (isOutletRoute(route) && isWalled(visitor)) return 'device-wall';
  if (isTabRoute(route)) return selectedStore ? null : 'no-outlet';
  const screen = route.segments[1];
  if (!isAuthRoute(route) || !screen) return null;
  if (selectedStore && (screen === 'welcome' || screen === 'login')) return 'workspace';
  return isAuthOnboardingScreen(screen) || screen === 'waiting-room' ? null : 'no-outlet';
}

/** A screen that needs a user or an outlet never renders without one, not even for a frame. */
export const mayShow = (route: Place, visitor: Visitor): boolean => isAuthRoute(route) || !landingFor(route, visitor);

/** In the back-office console's frame the session arrives by message. */
export const awaitsConsole = (): boolean => isOdStaffEmbedRequest() && !isOdStaffSessionActive();
