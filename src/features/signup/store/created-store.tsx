/*
 * Finishes the store step once a store exists: it sets up the owner's passcode where one is
 * needed, then advances the wizard. A run starts whenever the address becomes the store step's. A
 * failure swaps the spinner for a banner, from which the user can run it again or go on without
 * it.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useAddress } from '#platform/navigation.ts';
import { provisionOwnerPasscode } from '#services/outlets/signup/new-store.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Banner, Spinner, Stack, useAction } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupPrimaryButton, SignupStepContainer } from '../kit/index.ts';

const isOnStep = ({ pathname } = useAddress.getState()) => pathname === '/store-setup';

/** Stands in the form's place once the store exists, so that neither a retry nor Back makes another. */
export function CreatedStore({ storeId, needsPasscode }: { storeId: string; needsPasscode: boolean }) {
  const storeName = useOnboardingStore(({ data }) => data.storeName);
  const [failed, setFailed] = useState(false);

  const provision = useAction(async () => {
    try {
      if (needsPasscode) await provisionOwnerPasscode(storeId);
      // The address is read afresh after the wait: a user who went elsewhere meanwhile must not be
      // moved on from there.
      if (isOnStep()) advance('store-setup');
    } catch (error) {
      console.error('[StoreSetup] Failed to provision owner passcode', error);
      setFailed(true);
    }
  });
  // By the address, since the step stays on screen while the next one loads.
  const isHere = useAddress(isOnStep);
  // As an effect event it calls the current run without being a dependency, so the effect below
  // follows isHere alone and not each render.
  const start = useEffectEvent(() => void provision.run());
  useEffect(() => {
    if (isHere) start();
  }, [isHere]);

  // Nothing sets failed back to false, so a retry keeps the banner and shows its progress on the
  // button.
  if (!failed) {
    return (
      <SignupStepContainer stepId="store-setup">
        <Stack role="status" align="center" padding={48}>
          <Spinner size={36} />
          Setting up {storeName}…
        </Stack>
      </SignupStepContainer>
    );
  }
  const footer = (
    <>
      <SignupPrimaryButton label="Try again" loading={provision.busy} onPress={provision.run} />
      <SignupPrimaryButton
        variant="ghost"
        label="Continue anyway"
        disabled={provision.busy}
        onPress={() => advance('store-setup')}
      />
    </>
  );
  return (
    <SignupStepContainer stepId="store-setup" footer={footer}>
      <Banner tone="warning" title={`${storeName} is created`}>
        Your passcode could not be set up for it on this device. Check your connection and try again.
      </Banner>
    </SignupStepContainer>
  );
}
