// Where somebody who has an account already begins a store.

import { useState } from 'react';
import { MerchantOutletPickerChips } from '#features/merchant/kit/pieces.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { Redirect } from '#features/shell/navigation.tsx';
import { countsAs } from '#lib/trade/people/rights.ts';
import { myMerchantsQuery } from '#services/merchant/queries.ts';
import { safeGoBack } from '#services/navigation/safe-back.ts';
import { accountPhone, existingAccountAnswers, profileUsername } from '#services/outlets/signup/answers.ts';
import { forgetStoreTry } from '#services/outlets/signup/new-store.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Avatar, Banner, Icon, KeyValueList, ListRow, Row, showInfo, Text } from '#ui/index.ts';
import { FIRST_STORE_SETUP } from '../advance.ts';
import { SignupInfoCard, SignupPage, SignupPrimaryButton } from '../kit/index.ts';
import styles from './store.module.css';

const goBack = () => safeGoBack();

/**
 * The owner flag is enough by itself. Without it the member's role has to count as owner, and a
 * missing role key is passed on as an empty text.
 */
const mayAddOutlet = (business: { is_owner: boolean; member_role_key: string | null }) =>
  business.is_owner || countsAs(business.member_role_key ?? '') === 'owner';

const Footer = ({ label, onPress }: { label: string; onPress(): void }) => (
  <>
    <SignupPrimaryButton label={label} onPress={onPress} />
    <SignupPrimaryButton variant="ghost" label="Go Back" onPress={goBack} />
  </>
);

/**
 * The plus sign marks what is still to be made or chosen, and the check mark what the account or
 * the wizard already holds.
 */
const Fact = ({ isNew, children }: { isNew?: boolean; children: string }) => (
  <Row justify="flex-end">
    {children}
    <Icon
      name={isNew ? 'add-circle-outline' : 'checkmark-circle'}
      size={18}
      color={isNew ? 'var(--primary)' : 'var(--success)'}
    />
  </Row>
);

export function ProfileCompletionScreen() {
  const user = useAuthStore((state) => state.user);
  const { data, updateData } = useOnboardingStore();
  // These use || and not ??, so an empty text on the account gives way to the wizard's answer just
  // as a missing one does. The name ends at 'User', so the avatar and the generated username have
  // something to work from.
  const firstName = user?.first_name || data.firstName || 'User';
  const phone = accountPhone(user) || data.phoneNumber;
  const countryCode = user?.country_code || data.countryCode;
  const knownUsername = user?.username || data.username;
  // A username is made from name and phone only where neither the account nor the wizard has one.
  // That case also adds the "Username (generated)" row below.
  const username = knownUsername || profileUsername(firstName, phone);
  // Only somebody with neither account nor phone is sent away. A signed-in user without a phone
  // still sees the page, with N/A for the number, and is stopped in proceed.
  if (!user && !phone) return <Redirect href="/" />;

  function proceed() {
    if (!phone) return showInfo('Error', 'Phone number not found. Please try again.');
    // The account's answers are spread first, so the values shown on this page win wherever both
    // name the same field. They have to be stored before the route changes, as the next step
    // starts from the wizard's answers.
    updateData({
      ...existingAccountAnswers(user, phone),
      isCreatingFirstStore: true,
      firstName,
      username,
      countryCode,
    });
    replaceOnboardingRoute(FIRST_STORE_SETUP);
  }

  return (
    <SignupPage
      title="Create Your First Store"
      description="Let's complete your profile"
      onBack={goBack}
      footer={<Footer label="Continue" onPress={proceed} />}
    >
      <Text as="p">You're about to become a store owner! We'll use your existing account information:</Text>
      <KeyValueList
        items={[
          { label: 'Name', value: <Fact>{firstName}</Fact> },
          { label: 'Phone', value: <Fact>{phone ?? 'N/A'}</Fact> },
          !knownUsername && { label: 'Username (generated)', value: <Fact isNew>{username}</Fact> },
          !countryCode && { label: 'Country', tone: 'primary', value: <Fact isNew>To be selected</Fact> },
        ]}
      />
      <SignupInfoCard title="Next Steps:">
        <ol className={styles.next}>
          {!countryCode && <li>Select your country (needed for tax settings)</li>}
          <li>Enter your store details</li>
          <li>Start selling!</li>
        </ol>
      </SignupInfoCard>
      <Banner>Your store will use the same phone and account, but can have its own name, address, and settings.</Banner>
    </SignupPage>
  );
}

export function StoreConfirmationScreen() {
  const user = useAuthStore((state) => state.user);
  const { merchantId, countryCode } = useOnboardingStore((state) => state.data);
  // A query without data counts as no businesses, so the card below then shows the user's own name
  // in place of a business's.
  const businesses = useCloudQuery(myMerchantsQuery, {}).data?.filter(mayAddOutlet) ?? [];
  const [chosenId, choose] = useState(merchantId);
  // A remembered or tapped id counts only while it is among the businesses the user may add to.
  // With a single business that one is taken whatever the id says; with two and an unknown id the
  // result is undefined, and proceed asks for a choice.
  const business =
    businesses.find(({ id }) => id === chosenId) ?? (businesses.length === 1 ? businesses[0] : undefined);
  const name = user?.first_name || 'User';

  function proceed() {
    if (businesses.length > 1 && !business) return showInfo('Choose a business', 'Which business gets the new store?');
    // Runs ahead of updateData, so that nothing it drops can be an answer written just below.
    forgetStoreTry();
    // isAddingStoreForSelf and merchantId together make the store form load that business and ask
    // what the outlet sells and where it operates. A country already picked in the wizard comes
    // before the account's, and a null one is stored as undefined. Where no business was settled,
    // the merchantId already in the wizard is kept.
    useOnboardingStore.getState().updateData({
      ...existingAccountAnswers(user),
      isAddingStoreForSelf: true,
      countryCode: countryCode ?? user?.country_code ?? undefined,
      merchantId: business?.id ?? merchantId,
    });
    replaceOnboardingRoute('/(auth)/country');
  }

  return (
    <SignupPage
      title="Add New Store"
      description="Confirm store ownership"
      onBack={goBack}
      footer={<Footer label="Yes, Continue" onPress={proceed} />}
    >
      <Text as="p">You're creating a new store for:</Text>
      <ListRow
        variant="card"
        leading={<Avatar name={business?.name ?? name} />}
        title={business?.name ?? name}
        subtitle={business ? name : accountPhone(user) || 'N/A'}
      />
      <MerchantOutletPickerChips
        label="Business"
        outlets={businesses}
        selectedId={business?.id ?? null}
        onSelect={choose}
      />
      <Text as="p">Your new store will be linked to this account. You can manage all your stores from one login.</Text>
      <Banner>You'll need to provide a phone number for customer receipts.</Banner>
    </SignupPage>
  );
}
