// Hands the member over to the sign-up step that fits what is already known of them.

import { parseE164 } from '#lib/phone.ts';
import { countsAs } from '#lib/trade/people/rights.ts';
import { showAlert } from '#platform/alerts.ts';
import { router } from '#platform/navigation.ts';
import { isOnline } from '#platform/network.ts';
import { clearPendingStoreLogin, readPendingStoreLogin } from '#services/auth/sign-in/pending-store-login.ts';
import { getUserStores } from '#services/auth/user-stores.ts';
import { type AuthUser, useAuthStore } from '#state/auth-store.ts';
import { type OnboardingData, useOnboardingStore } from '#state/onboarding-store.ts';
import { accountPhone } from '../signup/answers.ts';
import { pendingLoginChoices, type SelectionVariant } from './store-choices.ts';
import { mayDropOpenSale, mayLeaveCurrentStore } from './switch-check.ts';

function beginFirstStore(step: 'store-setup' | 'profile-completion', answers: OnboardingData): void {
  const phone = parseE164(answers.phoneNumber);
  useOnboardingStore.getState().updateData({
    merchantId: undefined,
    ...answers,
    isCreatingFirstStore: true,
    skipPhoneVerification: true,
    skipPasscodeCreation: true,
    phoneDialCode: phone.dialCode,
    countryCode: answers.countryCode ?? phone.countryCode,
  });
  router.replace({ pathname: `/(auth)/${step}`, params: { firstStore: '1' } });
}

interface Beginning {
  /** Skips the step that asks for the name and passcode. */
  profileKnown?: boolean;
  /** The business that gets the store; the open outlet's unless told otherwise. */
  merchantId?: string | null;
  /** Back returns to the page on which it was begun. */
  canReturn?: boolean;
}

export async function createAsMember(
  user: AuthUser,
  { profileKnown, merchantId, canReturn }: Beginning = {},
): Promise<void> {
  // The new store becomes the open one as soon as it exists.
  if (!(await mayDropOpenSale())) return;
  const stores = await getUserStores();
  if (stores.some(({ role }) => role === 'owner')) {
    const ofOpenOutlet = useAuthStore.getState().selectedStore?.merchant_id;
    useOnboardingStore.getState().updateData({ merchantId: merchantId ?? ofOpenOutlet ?? undefined });
    return (canReturn ? router.push : router.replace)('/(auth)/store-confirmation');
  }
  // A Business Admin opens it for the business, anybody else for themselves.
  const runs = stores.some((store) => store.merchantId === merchantId && countsAs(store.role) === 'owner');
  const { firstName, passcode, countryCode } = useOnboardingStore.getState().data;
  const cameFromSignUp = firstName && passcode && countryCode;
  beginFirstStore(profileKnown || cameFromSignUp ? 'store-setup' : 'profile-completion', {
    storeIntent: 'create-now',
    existingUserId: user.id,
    merchantId: (runs && merchantId) || undefined,
    phoneNumber: accountPhone(user),
    firstName: user.first_name ?? firstName,
    countryCode: user.country_code ?? undefined,
    ...(user.account_kind && { accountKind: user.account_kind }),
  });
}

export async function startStoreCreation(variant: SelectionVariant): Promise<void> {
  if (!(await isOnline())) return showAlert('Internet Required', 'Connect to the internet to create a new store.');
  const { user, isAuthenticated } = useAuthStore.getState();
  const pending = variant === 'login' ? readPendingStoreLogin() : null;
  if (user && isAuthenticated) {
    if (variant === 'switch' && !(await mayLeaveCurrentStore())) return;
    await createAsMember(user).catch((error) => {
      console.warn('[StoreSelection] Failed to verify the account', error);
      showAlert('Error', 'Failed to verify your account. Please try again.');
    });
  } else if (pending) {
    const tempAuthStoreId = pendingLoginChoices()[0]?.id;
    clearPendingStoreLogin();
    beginFirstStore('profile-completion', { phoneNumber: pending.phone, passcode: pending.passcode, tempAuthStoreId });
  } else {
    router.replace('/(auth)/country');
  }
}
