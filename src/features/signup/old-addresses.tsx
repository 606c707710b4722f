// Addresses of earlier sign-ups, which lead to the step that took their place.
import { useEffect } from 'react';
import { Redirect } from '#features/shell/navigation.tsx';
import { useOnboardingStore } from '#state/onboarding-store.ts';

/**
 * The targets are fixed strings, which take nothing from the address that was opened.
 */
export const ToCountry = () => <Redirect href="/(auth)/country" />;
export const ToPasscode = () => <Redirect href="/(auth)/passcode" />;
export const ToStoreSetup = () => <Redirect href="/(auth)/store-setup" />;
export const ToStoreCategory = () => <Redirect href="/(auth)/store-category" />;
export const ToStoreSelection = () => <Redirect href="/(auth)/store-selection" />;
export const ToMerchantHome = () => <Redirect href="/merchant" />;

/**
 * Leads to store set-up like the redirect above, but also clears the email answer, once on mount,
 * so that one stored earlier is not carried along.
 */
export function EmailRoute() {
  useEffect(() => useOnboardingStore.getState().updateData({ email: undefined }), []);
  return <ToStoreSetup />;
}
