/*
 * Shows the owner the store's code, the sign-in number and the passcode before sign-up ends. Most
 * values come from the signed-in user and the selected store, with the onboarding answers as the
 * fallback, while the passcode is read from the answers alone. Both ways out, to selling or to the
 * business, need the checkbox and then wipe the answers, except in demo mode.
 */
import { useState } from 'react';
import { formatPhoneForDisplay, parseE164 } from '#lib/phone.ts';
import { errorMessage } from '#lib/values.ts';
import { shareText } from '#platform/share.ts';
import { navigateAfterStoreEntry } from '#services/outlets/entry/post-entry.ts';
import { accountPhone } from '#services/outlets/signup/answers.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Banner, Checkbox, IconButton, KeyValueList, Row, showErrorToast, useAction } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupPrimaryButton, SignupStepContainer } from '../kit/index.ts';
import styles from './store.module.css';
import { WithNewStore } from './with-new-store.tsx';

function AccountSummary() {
  const { user, selectedStore } = useAuthStore();
  const { data, isDemoMode } = useOnboardingStore();
  const [shown, setShown] = useState(false);
  const [noted, setNoted] = useState(false);
  // The selected store wins over the answers, which fill in when no store is selected, or when it
  // lacks the value.
  const storeName = selectedStore?.name ?? data.storeName;
  const storeCode = selectedStore?.store_code ?? data.storeCode;
  const phone = accountPhone(user) ?? data.phoneNumber;

  const share = () =>
    shareText('Store code', `Sign in to ${storeName} on Tavo POS with the store code ${storeCode}.`).catch((error) =>
      showErrorToast(errorMessage(error)),
    );

  // Or the next store's set-up would start from this one's answers, and the passcode would stay in memory.
  const forgetAnswers = () => !isDemoMode && useOnboardingStore.getState().reset();

  function toBusiness() {
    // This has to come before the wipe, since the next route is worked out from the onboarding
    // store.
    advance('account-summary');
    forgetAnswers();
  }

  /** Not before the store is on this device, which its download may have been put off. */
  const isReady = selectedStore && !selectedStore.awaitsDownload && !isDemoMode;
  // Offered only when isReady holds. In a demo, or with the download still to come, the business
  // button stands alone and takes the primary look.
  const sell = useAction(async () => {
    try {
      // The store is entered first and the answers are wiped after. If entering fails, the wipe is
      // skipped, so the passcode can still be read here and the button pressed again.
      if (selectedStore) await navigateAfterStoreEntry(selectedStore.id, { hydrate: false });
      forgetAnswers();
    } catch (error) {
      showErrorToast(errorMessage(error, 'Could not open the store'));
    }
  });

  // Without a code the row has neither a value nor a share button, so no message goes out with the
  // code missing.
  const shownCode = storeCode && (
    <Row gap={4} justify="flex-end" className={styles.secret}>
      {storeCode}
      <IconButton icon="share-outline" label="Share the store code" onPress={share} />
    </Row>
  );
  // Hidden until the eye is pressed. The answers may hold no passcode, for instance after they
  // were wiped, and then a short text takes its place.
  const passcode = data.passcode ? (
    <Row gap={4} justify="flex-end" className={styles.secret}>
      {shown ? data.passcode : '••••••'}
      <IconButton
        icon={shown ? 'eye-off-outline' : 'eye-outline'}
        label={shown ? 'Hide passcode' : 'Show passcode'}
        onPress={() => setShown(!shown)}
      />
    </Row>
  ) : (
    <i className="muted">The one you chose</i>
  );

  return (
    <SignupStepContainer
      stepId="account-summary"
      footer={
        <>
          {isReady && (
            <SignupPrimaryButton label="Start selling" disabled={!noted} loading={sell.busy} onPress={sell.run} />
          )}
          <SignupPrimaryButton
            variant={isReady ? 'secondary' : 'primary'}
            label="Go to my business"
            disabled={!noted || sell.busy}
            onPress={toBusiness}
          />
        </>
      }
    >
      <KeyValueList
        items={[
          { label: 'Store', value: storeName },
          { label: 'Store code', value: shownCode },
          { label: 'Owner', value: user?.first_name ?? data.firstName },
          { label: 'Sign-in number', value: phone && formatPhoneForDisplay(parseE164(phone)) },
          { label: 'Passcode', value: passcode },
        ]}
      />
      <Banner tone="warning" title="Keep your passcode to yourself">
        Staff need only the store code. Each of them gets a passcode of their own.
      </Banner>
      <Checkbox checked={noted} onChange={setNoted} label="I will remember my number and passcode" />
    </SignupStepContainer>
  );
}

/**
 * The summary is mounted inside the wrapper, so its state, such as the ticked checkbox, lasts only
 * as long as the wrapper renders it.
 */
export const AccountSummaryScreen = () => (
  <WithNewStore stepId="account-summary">
    <AccountSummary />
  </WithNewStore>
);
