import { create } from 'zustand';

export interface OnboardingData {
  accountKind?: string;
  countryCode?: string;
  phoneDialCode?: string;
  /** E.164. */
  phoneNumber?: string;
  firstName?: string;
  passcode?: string;
  storeIntent?: 'create-now';
  existingUserId?: string;
  isCreatingFirstStore?: boolean;
  skipPhoneVerification?: boolean;
  skipPasscodeCreation?: boolean;
  /** With the phone and the passcode, lets store set-up sign in somebody who has no session yet. */
  tempAuthStoreId?: string;
}

interface OnboardingState {
  data: OnboardingData;
  updateData(answers: OnboardingData): void;
  reset(): void;
}

/** The answers of the sign-up wizard. In memory only: they hold a passcode. */
export const useOnboardingStore = create<OnboardingState>((set) => ({
  data: {},
  updateData: (answers) => set(({ data }) => ({ data: { ...data, ...answers } })),
  reset: () => set({ data: {} }),
}));
