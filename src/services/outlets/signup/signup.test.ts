/*
 * Drives a sign-up from proving a phone to a created store against a test cloud, and checks the
 * rows the cloud holds as well as what the calls return. The helpers build on each other:
 * provePhone sets the country and proves the number, and signUp adds the account and its passcode,
 * which is where the store tests begin. The steps hand their answers on through the onboarding and
 * auth stores, so their order matters. Lost connections are played by a rule that drops an answer.
 */
import { beforeEach, expect, test } from 'vitest';
import { parseE164 } from '#lib/phone.ts';
import { requestLogin } from '#services/auth/sign-in/credentials.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getNextStep, getPreviousStep, getStep } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { DEMO_PEOPLE, useTestCloud } from '#tests/cloud.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { saveStoreBranding } from '../branding.ts';
import {
  beginPhoneVerification,
  createAccount,
  finishAccount,
  generateUsername,
  looksLikeDemoNumber,
  PhoneUnverifiedError,
  verifyCode,
} from './account.ts';
import { adoptCountry, existingAccountAnswers } from './answers.ts';
import {
  noteStoreDetails,
  OwnsStoreError,
  provisionOwnerPasscode,
  resumeNewStore,
  storeCreation,
} from './new-store.ts';

const cloud = useTestCloud();
useTestDatabase();

const PHONE = '+233205550199';
const BANNER = 'https://cdn.example/banner.jpg';
const SHOP = {
  name: 'Kofi Stores',
  phone: PHONE,
  code: '111-222-GH',
  address: '4 Market Road',
  town: 'Madina',
  latitude: 5.6,
  longitude: -0.1,
};

const wizard = () => useOnboardingStore.getState();
/**
 * The request takes effect in the cloud and only its answer is lost, so the caller sees a
 * rejection while the row exists. Tests repeat the same call straight after and expect it to get
 * through.
 */
const loseAnswer = (path: string) => cloud.addRule({ when: { method: 'POST', path }, do: { drop: 'after' } });
const accounts = () => cloud.cloud.db.where('users', { phone: PHONE });
const stores = () => cloud.cloud.db.where('stores', { owner_id: accounts()[0]?.id });

async function provePhone() {
  adoptCountry({ code: 'GH', name: 'Ghana', currency_code: 'GHS', tax_rate: 20 }, 'USD');
  expect(await beginPhoneVerification(parseE164(PHONE), false)).toBe(true);
  await verifyCode(await cloud.lastCode(PHONE));
}

/**
 * finishAccount is handed no passcode and needs the one in the wizard, so that has to be set
 * first.
 */
async function signUp() {
  await provePhone();
  await createAccount('Kofi');
  wizard().updateData({ passcode: '135790' });
  await finishAccount('create-now', 'business');
}

// The creation shared by all forms in new-store.ts is not reset here. It clears itself once
// settled, so a test must await each creation it starts.
beforeEach(() => {
  resetDevice(cloud.url);
  wizard().reset();
});

test('the road forks after the account, and ends at the business', () => {
  // Without an intent the road is the same as for 'create-now'.
  const after = (storeIntent?: 'later' | 'join-existing' | 'create-now') =>
    getNextStep('account-complete', { storeIntent })?.id;
  expect([after(), after('create-now'), after('later'), after('join-existing')]).toEqual([
    'store-setup',
    'store-setup',
    'merchant-home',
    'merchant-home',
  ]);
  expect([getPreviousStep('country'), getPreviousStep('username'), getNextStep('merchant-home')]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(() => getStep('email' as never)).toThrow('Unknown onboarding step: email');
});

test('user names and demo numbers', () => {
  // The name is reduced to lower-case letters, cut to twelve, and followed by the last three
  // digits of the phone. A name without letters leaves the digits alone.
  expect(['Grace', "-'", 'Nana Kwabena-Agyeman'].map((name) => generateUsername(name, PHONE))).toEqual([
    'grace199',
    '199',
    'nanakwabenaa199',
  ]);
  // The first two differ in one digit, which shortens the run of ones from five to four. The third
  // has five ones and still does not count, so the run alone is not enough.
  expect(['241111121', '241111221', '11111'].map(looksLikeDemoNumber)).toEqual([true, false, false]);
});

test('a taken number gets no code, and a wrong code no account', async () => {
  expect(await beginPhoneVerification(parseE164(DEMO_PEOPLE.abena.phone), false)).toBe(false);
  await beginPhoneVerification(parseE164(PHONE), true);
  await expect(verifyCode('000000')).rejects.toThrow('That code is not right.');
  // A token put into the wizard by hand must not pass for a proven phone.
  wizard().updateData({ phoneVerificationToken: 'forged' });
  await expect(createAccount('Kofi')).rejects.toBeInstanceOf(PhoneUnverifiedError);
  expect(accounts()).toEqual([]);
});

test('asking for a code again too soon leads on to the one already sent', async () => {
  await loseAnswer('/auth/send-otp');
  await expect(beginPhoneVerification(parseE164(PHONE), false)).rejects.toThrow();
  await provePhone();
  expect(wizard().data.phoneVerificationToken).toBeTruthy();
});

test('an account whose answer was lost is taken up again, until it has a passcode', async () => {
  await provePhone();
  await loseAnswer('/auth/register');
  await expect(createAccount('Kofi')).rejects.toThrow();
  await createAccount('Kofi');
  expect(accounts()).toHaveLength(1);
  await expect(finishAccount('defer', 'personal')).rejects.toMatchObject({ statusCode: 400 });

  wizard().updateData({ passcode: '135790' });
  await finishAccount('defer', 'personal');
  // Without a passcode the same call took the account up again; with one it is refused, and the
  // first name stays Kofi.
  await expect(createAccount('Kojo')).rejects.toThrow('This phone number is already registered.');
  expect((await requestLogin({ phone: PHONE, passcode: '135790' })).user.first_name).toBe('Kofi');
});

test('finishing an account again takes its passcode, and never replaces it', async () => {
  await signUp();
  await finishAccount('defer', 'business');
  // Repeating with the same passcode went through above. A different one is a conflict, and
  // neither it nor the 'personal' kind sent along is stored.
  wizard().updateData({ passcode: '999000' });
  await expect(finishAccount('defer', 'personal')).rejects.toMatchObject({ statusCode: 409 });
  await expect(requestLogin({ phone: PHONE, passcode: '999000' })).rejects.toThrow();
  expect((await requestLogin({ phone: PHONE, passcode: '135790' })).user.account_kind).toBe('business');
});

test.each([
  ['the same form', { name: 'Kofi Mart' }, false],
  ['a reloaded form', { name: 'Kofi Ventures', phone: '+233205550111', code: '333-444-GH' }, true],
])('a store whose answer was lost is not made again, but corrected, by %s', async (_, changes, reloads) => {
  await signUp();
  const create = storeCreation();
  await loseAnswer('/stores');
  await expect(create(SHOP, false)).rejects.toThrow();
  // A new storeCreation has another form id, as after a reload, so the earlier store must be found
  // through the ids noted before the first try. That list was empty, so the one store now owned
  // counts as made by it.
  const { id } = await (reloads ? storeCreation() : create)({ ...SHOP, ...changes }, false);
  await provisionOwnerPasscode(id);
  const { name, phone } = { ...SHOP, ...changes };
  // Name and phone follow the second try, but the store code stays that of the first. The tax rate
  // of 20 percent arrives as 0.2.
  expect(stores()).toMatchObject([{ id, name, phone, tax_rate: 0.2, store_code: '111-222-GH' }]);
  expect(cloud.cloud.db.get('merchants', stores()[0]!.merchant_id!)?.name).toBe(name);

  await saveStoreBranding(id, null, BANNER);
  useAuthStore.setState({ selectedStore: null });
  expect(await resumeNewStore()).toBe(true);
  expect(useAuthStore.getState().selectedStore).toMatchObject({ id, banner_image_url: BANNER });
});

test('an owner who comes back to the form is asked whether they want another store', async () => {
  await signUp();
  await storeCreation()(SHOP, false);
  // This drops createdStoreId, and the noted try went when the store was selected, so nothing is
  // left to say that another store is wanted.
  wizard().reset();
  await expect(storeCreation()({ ...SHOP, name: 'Kofi Mart' }, false)).rejects.toBeInstanceOf(OwnsStoreError);
  expect(stores()).toMatchObject([{ name: 'Kofi Stores' }]);
});

test('two forms sent at once make one store', async () => {
  await signUp();
  // Each form has its own id, so what joins them is the creation under way: the second call gets
  // the first one's promise.
  await Promise.all([storeCreation()(SHOP, true), storeCreation()(SHOP, true)]);
  expect(stores()).toHaveLength(1);
});

test("an owner's next store inherits the channel alone, and says who shares its phone", async () => {
  await signUp();
  wizard().updateData({ platformChannelId: 'retail' });
  noteStoreDetails(SHOP);
  await storeCreation()(SHOP, false);
  // The flag marks another store as wanted; createdStoreId is cleared by the answers spread before
  // it.
  wizard().updateData({ ...existingAccountAnswers(useAuthStore.getState().user), isAddingStoreForSelf: true });
  expect(wizard().data).toMatchObject({ createdStoreId: undefined, storeName: undefined, storeLatitude: undefined });
  // With no channel of its own, the request has to take 'retail' from the store the owner already
  // has.
  wizard().updateData({ platformChannelId: undefined });
  expect((await storeCreation()(SHOP, true)).phoneSharedWith).toEqual(['Kofi Stores']);
  expect(stores().map((store) => store.platform_channel_id)).toEqual(['retail', 'retail']);
});

test('the wizard forgets its passcode when its user leaves', async () => {
  await signUp();
  // Nothing here touches the wizard: losing the user must be enough to empty it.
  useAuthStore.setState({ user: null });
  expect(wizard().data).toEqual({});
});

test('an account read back from the device keeps the country of its number', () => {
  // Thirteen digits without a leading zero get their plus back, and only then can +234 be read
  // from them.
  const answers = existingAccountAnswers({ id: 'u', username: 'ade', phone: '2348031234567' });
  expect(answers).toMatchObject({ phoneNumber: '+2348031234567', phoneDialCode: '+234' });
});
