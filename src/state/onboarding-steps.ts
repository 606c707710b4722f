// The steps of the sign-up, and which follows which.
import { type Href, type Path, router } from '#platform/navigation.ts';

export type StoreIntent = 'create-now' | 'join-existing' | 'defer';
export type AccountKind = 'business' | 'personal';

/**
 * Each entry holds title, description and the id that follows. The order of the keys matters as
 * well: `getPreviousStep` walks it, while `getNextStep` follows the third element, so a new step
 * needs both the right place and the right links.
 */
const STEPS = {
  country: ['Country', 'Select your country of operation.', 'phone'],
  phone: ['Phone Number', 'Get verification code via SMS.', 'otp'],
  otp: ['Verify Code', 'Enter the 6-digit code sent to you.', 'first-name'],
  'first-name': ['First Name', 'Tell us your name.', 'passcode'],
  passcode: ['Passcode', 'Quick 6-digit code for daily sign-in.', 'account-complete'],
  'account-complete': ['Account Ready', 'Choose how you want to use Tavo POS.', 'store-setup'],
  'store-setup': ['Store Setup', 'Configure your store details.', 'business-verification'],
  'business-verification': [
    'Business Verification',
    'Submit identity documents for payouts and marketplace.',
    'store-branding',
  ],
  'store-branding': ['Store Branding', 'Add store icon and storefront banner.', 'store-category'],
  'store-category': ['What You Sell', 'Pick the broad category that best matches what you mainly sell.', 'bootstrap'],
  bootstrap: ['Download Data', 'Syncing store data for offline use.', 'account-summary'],
  'account-summary': ['Account Summary', 'Review details to share with staff.', 'merchant-home'],
  'merchant-home': ['Merchant Home', 'Organisation hub — outlets, invitations, and merchant tools.', undefined],
  'store-selection': ['Store Access', 'Choose a store to open (till roles / outlet picker).', undefined],
} as const;

/** Found by id, but on no road. */
const LEGACY_STEPS = {
  username: ['Username', 'Choose a unique username for your account.', 'password'],
  password: ['Password', 'Create a strong password.', 'store-setup'],
} as const;

/**
 * For lookup by id only. The legacy steps are missing from `ONBOARDING_STEPS`, so they have a next
 * step but no previous one.
 */
const ALL_STEPS = { ...STEPS, ...LEGACY_STEPS };

export type OnboardingStepId = keyof typeof ALL_STEPS;

export interface OnboardingStep {
  id: OnboardingStepId;
  title: string;
  description: string;
  route: Path;
  next?: OnboardingStepId;
}

export function getStep(id: OnboardingStepId): OnboardingStep {
  // An id can be a plain string at run time, whatever its type says. Checking own keys also turns
  // away inherited names such as "toString".
  if (!Object.hasOwn(ALL_STEPS, id)) throw new Error(`Unknown onboarding step: ${id}`);
  const [title, description, next] = ALL_STEPS[id];
  // The id doubles as the last part of the route: "otp" gives "/(auth)/otp". Renaming a key
  // therefore moves its screen's address, except for the merchant home, which lies outside that
  // group.
  return { id, title, description, next, route: id === 'merchant-home' ? '/merchant' : `/(auth)/${id}` };
}

/**
 * `map` also passes the index, which `getStep` ignores; a second parameter there would receive it.
 */
export const ONBOARDING_STEPS: readonly OnboardingStep[] = (Object.keys(STEPS) as OnboardingStepId[]).map(getStep);

export const FIRST_ONBOARDING_STEP = 'country';
export const FINAL_ONBOARDING_STEP = 'merchant-home';

export const ACCOUNT_CREATION_STEPS: readonly OnboardingStepId[] = [
  'country',
  'phone',
  'otp',
  'first-name',
  'passcode',
];
export const STORE_CREATION_STEPS: readonly OnboardingStepId[] = [
  'store-setup',
  'business-verification',
  'store-branding',
  'store-category',
  'bootstrap',
  'account-summary',
];

type GivenIntent = StoreIntent | 'later' | '' | null | undefined;

/**
 * An empty string and null both count as no intent given.
 */
export const normalizeStoreIntent = (value: GivenIntent): StoreIntent | undefined =>
  value === 'later' ? 'defer' : value || undefined;

/**
 * The intent matters at "account-complete" alone: "later" becomes "defer" and leads to the
 * merchant home, while "create-now" or no intent goes on to "store-setup". Elsewhere the table
 * decides.
 */
export function getNextStep(
  id: OnboardingStepId,
  context: { storeIntent?: GivenIntent } = {},
): OnboardingStep | undefined {
  const { next } = getStep(id);
  const intent = normalizeStoreIntent(context.storeIntent);
  if (id === 'account-complete' && (intent === 'defer' || intent === 'join-existing')) return getStep('merchant-home');
  // Undefined at the end of the road; the wizard's `goToNext` then changes nothing.
  return next && getStep(next);
}

/** By the order of the list, whatever the intent. */
export const getPreviousStep = (id: OnboardingStepId): OnboardingStep | undefined =>
  ONBOARDING_STEPS[ONBOARDING_STEPS.findIndex((step) => step.id === id) - 1];

/** Replaces, so that Back never returns into a finished step. */
export const replaceOnboardingRoute = (href: Href): void => router.replace(href);
