import { countsAs } from '#lib/trade/people/rights.ts';
import type { Address, Path } from '#platform/navigation.ts';

export const REGISTER_HREF = '/(tabs)/store';
export const STORE_TILL_CREATE_PRODUCT_HREF = '/product/create';
export const TILL_HOME_HREF = '/(tabs)/home';
export const FIELD_SELL_HUB_HREF = '/(tabs)/stop-hub';
export const CONTROL_CENTRE_HOME_HREF = '/merchant';
export const OUTLET_PICKER_HREF = '/(auth)/store-selection';
export const SWITCH_STORE_HREF = '/switch-store';

export const MERCHANT_HOME_ROLES: readonly string[] = ['owner', 'admin'];
type Role = string | null | undefined;

export const isMerchantHomeRole = (role: Role): boolean => MERCHANT_HOME_ROLES.includes(countsAs(role ?? ''));
export const resolveNoOutletLanding = (role: Role): Path =>
  !role || isMerchantHomeRole(role) ? CONTROL_CENTRE_HOME_HREF : OUTLET_PICKER_HREF;

/** The sign-up and outlet screens on which a signed-in user may stay. */
export const AUTH_ONBOARDING_SCREENS: readonly string[] = [
  'welcome',
  'country',
  'phone',
  'otp',
  'first-name',
  'username',
  'password',
  'passcode',
  'account-complete',
  'store-setup',
  'business-verification',
  'store-branding',
  'store-category',
  'bootstrap',
  'account-summary',
  'store-selection',
  'merchant-home',
  'store-confirmation',
  'profile-completion',
  'owner-setup-wizard',
  'store-migration-waiting',
  'passcode-setup',
  'device-auth',
  'profile',
  'store-login',
  'store-members',
  'store-passcode',
  'ready',
  'sample-data',
  'warehouse-setup',
];

export const isAuthOnboardingScreen = (name: string | null | undefined): boolean =>
  AUTH_ONBOARDING_SCREENS.includes(name ?? '');

export const normalizeNavPath = (path: string): string =>
  (path.split(/[?#]/)[0] ?? '').replace(/\/\((tabs|auth)\)/g, '').replace(/\/+$/, '') || '/';

export const pathsMatch = (a: string, b: string): boolean => normalizeNavPath(a) === normalizeNavPath(b);

/** Begins like this of every path at it or below it. */
export const branchOf = (path: string): string => `${normalizeNavPath(path)}/`;

/** At `base` or below it. */
export const isWithin = (path: string, base: string): boolean => branchOf(path).startsWith(branchOf(base));

export const isInControlCentre = (path: string): boolean => isWithin(path, CONTROL_CENTRE_HOME_HREF);

/** The page of a product has its address at the till, and names the business when the Control Centre opens it. */
export const isAtOutlet = ({ pathname, search }: Pick<Address, 'pathname' | 'search'>): boolean =>
  !isInControlCentre(pathname) &&
  !isAuthOnboardingScreen(pathname.split('/')[1]) &&
  !new URLSearchParams(search).has('merchantId');
