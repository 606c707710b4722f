import { create } from 'zustand';
import { attemptSync } from '#lib/attempt.ts';
import type { OutletProducts } from '#lib/trade/goods/outlet-products.ts';
import { asRecord } from '#lib/values.ts';
import { BUILD_SETTINGS } from '#platform/deployment.ts';
import { tabStorage } from '#platform/storage.ts';
import { useAuthStore } from './auth-store.ts';
import {
  type AccountKind,
  FINAL_ONBOARDING_STEP,
  FIRST_ONBOARDING_STEP,
  getNextStep,
  getStep,
  type OnboardingStepId,
  type StoreIntent,
} from './onboarding-steps.ts';

export interface OnboardingData {
  countryCode?: string;
  countryName?: string;
  currency?: string;
  /** A fraction: 0.15. */
  taxPercentage?: number;
  phoneCountryCode?: string;
  phoneDialCode?: string;
  phoneNationalNumber?: string;
  /** E.164. */
  phoneNumber?: string;
  /** The number was registered as a demo account. */
  isDemo?: boolean;
  otp?: string;
  /** From when on another code may be asked for, in milliseconds. */
  otpResendAtMs?: number;
  phoneVerificationToken?: string;
  phoneVerificationExpiresAt?: string;
  phoneVerifiedAt?: string;
  firstName?: string;
  lastName?: string;
  username?: string;
  password?: string;
  email?: string;
  passcode?: string;
  /** One of `AccountKind`, or what the signed-in account says. */
  accountKind?: AccountKind | (string & {});
  storeIntent?: StoreIntent;
  storeName?: string;
  storePhone?: string;
  storeAddress?: string;
  storeTownArea?: string;
  storeCode?: string;
  /** The business that the store is for. Without one the store gets a business of its own. */
  merchantId?: string;
  /** The store that this sign-up has made. */
  createdStoreId?: string;
  storeLatitude?: number;
  storeLongitude?: number;
  locationCapturedAt?: string;
  storeTypeScope?: string;
  openMarketId?: string;
  /** Of another outlet of a business. */
  products?: OutletProducts;
  platformChannelId?: string;
  platformCategoryId?: string;
  existingUserId?: string;
  isAddingStoreForSelf?: boolean;
  isCreatingFirstStore?: boolean;
  skipPhoneVerification?: boolean;
  skipPasscodeCreation?: boolean;
  /** With the phone and the passcode, lets store set-up sign in somebody who has no session yet. */
  tempAuthStoreId?: string;
}

export const DEMO_CODE = BUILD_SETTINGS.demoVerificationCode;

export const MOCK_DEMO_DATA = {
  isDemo: true,
  countryCode: 'GH',
  countryName: 'Ghana',
  phoneCountryCode: 'GH',
  phoneDialCode: '+233',
  phoneNationalNumber: '241234567',
  phoneNumber: '+233241234567',
  otp: DEMO_CODE,
  phoneVerificationToken: `dvfy-wlly-zrpdi-${DEMO_CODE}`,
  phoneVerificationExpiresAt: '2099-01-01T00:00:00.000Z',
  phoneVerifiedAt: '2026-01-01T00:00:00.000Z',
  firstName: 'Ama Mensah',
  username: 'ama_demo',
  email: 'ama@demo.example',
  passcode: DEMO_CODE,
  accountKind: 'business',
  storeIntent: 'create-now',
  storeName: 'Mensah Demo Mart',
  currency: 'GHS',
  taxPercentage: 0,
  storePhone: '+233241234567',
  storeAddress: '12 Oxford Street, Osu, Accra',
  storeTownArea: 'Osu',
  storeCode: 'DEMO01',
  platformChannelId: 'retail',
} satisfies OnboardingData;

interface OnboardingState {
  currentStep: OnboardingStepId;
  completedSteps: ReadonlySet<OnboardingStepId>;
  /** Developers walk through the screens without an account being made. */
  isDemoMode: boolean;
  data: OnboardingData;
  goToStep(id: OnboardingStepId): void;
  /** Changes the state only: the screen navigates. */
  goToNext(): void;
  markComplete(id: OnboardingStepId): void;
  /** A field given as undefined is cleared. */
  updateData(answers: OnboardingData): void;
  enableDemoMode(): void;
  exitDemoMode(): void;
  reset(): void;
}

const atStart = () =>
  ({
    currentStep: FIRST_ONBOARDING_STEP,
    completedSteps: new Set<OnboardingStepId>(),
    isDemoMode: false,
    data: {},
  }) as const;

const KEPT_KEY = 'signup:number-and-country';

/** A phone short of memory drops the page while its owner looks up the code, or types their name. None is a secret. */
const KEPT = [
  'countryCode',
  'countryName',
  'currency',
  'taxPercentage',
  'phoneCountryCode',
  'phoneDialCode',
  'phoneNationalNumber',
  'phoneNumber',
  'otpResendAtMs',
  'phoneVerificationToken',
  'phoneVerificationExpiresAt',
  'phoneVerifiedAt',
] as const satisfies (keyof OnboardingData)[];

const keptAnswers = (data: OnboardingData): OnboardingData =>
  Object.fromEntries(KEPT.flatMap((name) => (data[name] === undefined ? [] : [[name, data[name]]])));

/** The sign-up wizard. Its other answers, a passcode among them, stay in memory. */
export const useOnboardingStore = create<OnboardingState>((set, get) => ({
  ...atStart(),
  data: keptAnswers(asRecord(tabStorage.getJson(KEPT_KEY))),
  goToStep: (id) => set({ currentStep: getStep(id).id }),
  goToNext() {
    const { currentStep, completedSteps, data } = get();
    const next = getNextStep(currentStep, data);
    if (next) set({ currentStep: next.id, completedSteps: new Set(completedSteps).add(currentStep) });
  },
  markComplete(id) {
    if (id !== FINAL_ONBOARDING_STEP) set({ completedSteps: new Set(get().completedSteps).add(id) });
  },
  updateData: (answers) => set(({ data }) => ({ data: { ...data, ...answers } })),
  enableDemoMode: () => set(({ data }) => ({ isDemoMode: true, data: { ...data, ...MOCK_DEMO_DATA } })),
  exitDemoMode: () => set({ isDemoMode: false }),
  reset: () => set(atStart()),
}));

useOnboardingStore.subscribe(({ data }, before) => {
  if (data === before.data) return;
  attemptSync('[Onboarding] Could not keep the number', () => tabStorage.setJson(KEPT_KEY, keptAnswers(data)));
});

// Watched from here, so that the sign-in's script need not carry the wizard just to empty it.
useAuthStore.subscribe(({ user }, before) => {
  if (before.user && before.user.id !== user?.id) useOnboardingStore.getState().reset();
});
