/*
 * Asks for the user's name and creates the account with it. The form checks the input against the
 * schema and gives the cleaned result to `create`. A failure comes back as an error on the first
 * name, except for an unverified phone, which leads back to the code page.
 */
import * as v from 'valibot';
import { Redirect } from '#features/shell/navigation.tsx';
import { errorMessage } from '#lib/values.ts';
import { createAccount, PhoneUnverifiedError } from '#services/outlets/signup/account.ts';
import { LastName, NAME_LETTERS, typedName } from '#services/outlets/signup/answers.ts';
import { replaceOnboardingRoute } from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { FormError, showErrorToast, useForm } from '#ui/index.ts';
import { advance } from '../advance.ts';
import { SignupFormField, SignupPrimaryButton, SignupStepContainer } from '../kit/index.ts';

/**
 * An empty first name breaks both the first rule and the one on length, and the order puts the
 * plainer message first. A last name of blanks is trimmed to '' and passes as none; other text has
 * to satisfy LastName.
 */
const Name = v.object({
  firstName: v.pipe(
    typedName,
    v.nonEmpty('Please enter your first name'),
    v.minLength(2, 'Name must be at least 2 characters'),
    v.regex(NAME_LETTERS, 'Name can only contain letters, spaces, hyphens, and apostrophes'),
  ),
  lastName: v.union([v.pipe(v.string(), v.trim(), v.literal('')), LastName]),
});

async function create({ firstName, lastName }: v.InferOutput<typeof Name>): Promise<void> {
  try {
    await createAccount(firstName, lastName);
    advance('first-name');
  } catch (error) {
    const message = errorMessage(error, 'Failed to create account. Please try again.');
    // FormError ties the message to a field, so it shows on the form while the user stays here. An
    // unverified phone cannot be mended on this page, so that message is a toast.
    if (!(error instanceof PhoneUnverifiedError)) throw new FormError({ firstName: message });
    showErrorToast(message);
    replaceOnboardingRoute('/(auth)/otp');
  }
}

export function FirstNameScreen() {
  const { firstName, lastName, isAddingStoreForSelf, existingUserId } = useOnboardingStore((state) => state.data);
  const form = useForm({
    initial: { firstName: firstName ?? '', lastName: lastName ?? '' },
    schema: Name,
    onSubmit: create,
  });
  // All three are needed: a user adding a store without a known first name still has to give one.
  if (isAddingStoreForSelf && existingUserId && firstName) return <Redirect href="/(auth)/store-setup" />;
  return (
    <SignupStepContainer
      stepId="first-name"
      onSubmit={form.submit}
      footer={<SignupPrimaryButton type="submit" label="Continue" loading={form.busy} />}
    >
      <SignupFormField
        autoFocus
        label="First name"
        helper="This is how we'll greet you in the app."
        placeholder="First name"
        autoCapitalize="words"
        autoCorrect="off"
        autoComplete="given-name"
        {...form.field('firstName')}
      />
      <SignupFormField
        label="Last name"
        helper="Your staff know you by it. Whoever opens a store needs one."
        autoCapitalize="words"
        autoCorrect="off"
        autoComplete="family-name"
        {...form.field('lastName')}
      />
    </SignupStepContainer>
  );
}
