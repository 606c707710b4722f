import { useState } from 'react';
import { formatPhoneForDisplay, parseE164 } from '#lib/phone.ts';
import { errorMessage } from '#lib/values.ts';
import { shareText } from '#platform/share.ts';
import { accountPhone } from '#services/outlets/signup/answers.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import { useOnboardingStore } from '#stores/onboarding-store.ts';
import { Banner, Checkbox, IconButton, KeyValueList, Row, showErrorToast } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupPrimaryButton, SignupStepContainer } from '../kit/index.ts';
import styles from './store.module.css';
import { WithNewStore } from './with-new-store.tsx';

function AccountSummary() {
  const { user, selectedStore } = useAuthStore();
  const { data } = useOnboardingStore();
  const [shown, setShown] = useState(false);
  const [noted, setNoted] = useState(false);
  const storeName = selectedStore?.name ?? data.storeName;
  const storeCode = selectedStore?.store_code ?? data.storeCode;
  const phone = accountPhone(user) ?? data.phoneNumber;

  const share = () =>
    shareText('Store code', `Sign in to ${storeName} on Tavo POS with the store code ${storeCode}.`).catch((error) =>
      showErrorToast(errorMessage(error)),
    );

  function finish() {
    advance('account-summary');
    // Or the next store's set-up would start from this one's answers, and the passcode would stay in memory.
    if (!useOnboardingStore.getState().isDemoMode) useOnboardingStore.getState().reset();
  }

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
          <SignupPrimaryButton label="Go to my business" disabled={!noted} onPress={finish} />
          <SignupPrimaryButton
            variant="secondary"
            icon="share-outline"
            label="Share the store code"
            disabled={!storeCode}
            onPress={share}
          />
        </>
      }
    >
      <KeyValueList
        items={[
          { label: 'Store', value: storeName },
          { label: 'Store code', value: storeCode, mono: true },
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

export const AccountSummaryScreen = () => (
  <WithNewStore stepId="account-summary">
    <AccountSummary />
  </WithNewStore>
);
