/*
 * Sheets that add a person to an outlet's team and that set a passcode. Adding takes at least two
 * submits of one form: the first looks up the phone number, a later one invites, adds or creates,
 * depending on what the lookup found. Where the outlet's country is not at hand, a wrapper reads
 * it first and then mounts the same sheet. The sheets don't close themselves; they report through
 * `onClose` and `onDone`, and the parent stops rendering them.
 */
import { useState } from 'react';
import { SecretField } from '#features/auth/passcode/secret-field.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { toE164 } from '#lib/phone.ts';
import { updatePasscode } from '#services/auth/account/passcode-change.ts';
import type { StaffMember } from '#services/auth/staff/staff-member.ts';
import { staffService } from '#services/auth/staff/staff-service.ts';
import {
  acceptsPasscode,
  addAccountToTeam,
  createTeamMember,
  emptyPhoneFor,
  type FoundUser,
  inviteTeamMember,
} from '#services/merchant/hiring.ts';
import { outletCountryQuery } from '#services/merchant/queries.ts';
import {
  AvatarListRow,
  Button,
  confirmLeave,
  type Form,
  FormError,
  Grid,
  LoadState,
  OfflineNotice,
  PhoneField,
  Sheet,
  Stack,
  showSuccessToast,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';
import { refreshTeam } from './use-member-actions.ts';

interface Closing {
  onClose(): void;
  onDone(): void;
}

/**
 * Takes only the `field` binder, so that forms with further values can share it, as long as they
 * hold `passcode` and `confirmation`.
 */
function PasscodeFields({ field }: Pick<Form<{ passcode: string; confirmation: string }>, 'field'>) {
  return (
    <Grid min={160} gap="md">
      <SecretField passcode label="Passcode" required placeholder="6 digits" {...field('passcode')} />
      <SecretField passcode label="Confirm passcode" required {...field('confirmation')} />
    </Grid>
  );
}

interface Adding {
  onClose(): void;
  /** With whoever has been added and has no job yet; without, they were invited, or are back. */
  onDone(hired?: StaffMember): void;
}

/** The phone comes first: somebody who has an account is invited, anybody else is created. */
export function AddMemberSheet({
  store,
  onClose,
  onDone,
}: Adding & { store: { id: string; name: string; country_code?: string | null } }) {
  // Holds for one number only: after a correction it must not invite the person found before.
  const [lookup, setLookup] = useState<{ phone: string; user: FoundUser | null; isAddedAtOnce?: boolean }>();
  // Made once per opened sheet and sent with each way of adding, so a second try after a lost
  // answer carries the same id as the first.
  const [formId] = useState(newSyncUuid);
  const form = useForm({
    initial: { phone: emptyPhoneFor(store.country_code), firstName: '', lastName: '', passcode: '', confirmation: '' },
    async onSubmit(values): Promise<void> {
      if (!values.phone.nationalNumber) throw new FormError({ phone: 'Enter a phone number' });
      const phone = toE164(values.phone);
      // The first submit, or one after the number was changed, only searches and stops. If a digit
      // is corrected after a person was found, the two numbers differ, so the new one is looked up
      // and nobody is invited; the submit after that acts on the new result.
      if (lookup?.phone !== phone) {
        const { found, user } = await staffService.searchUserByPhone(phone);
        return setLookup({ phone, user: found ? user : null });
      }
      const { user, isAddedAtOnce } = lookup;
      // Filled by the `onHired` callback while `add` runs. Inviting takes no callback, so `hired`
      // stays undefined there and the parent goes on to no job.
      let hired: StaffMember | undefined;
      const onHired = (member: StaffMember) => (hired = member);
      const add = () => {
        if (!user) return createTeamMember(store.id, values, formId, onHired);
        return isAddedAtOnce
          ? addAccountToTeam(store.id, user, phone, formId, onHired)
          : inviteTeamMember(store.id, user, formId);
      };
      // On a falsy answer the sheet stays open and keeps `lookup`, so the next submit repeats the
      // same choice without searching again.
      if (await add()) onDone(hired);
      // They may have been added all the same, and only the answer was lost.
      else await refreshTeam();
    },
  });
  // Worked out at each render from the number as typed now. Editing it hides the found person or
  // the name fields at once, and typing the earlier number again brings them back without a
  // search.
  const result = lookup?.phone === toE164(form.values.phone) ? lookup : undefined;
  const withAccount = result?.isAddedAtOnce ? 'Add to the team' : 'Send invitation';
  const withInvitation = result?.user && !result.isAddedAtOnce;
  // Names the branch that the next submit takes: no result searches, a user is invited or added,
  // and a result without a user creates the account. "Add without an invitation" only sets
  // `isAddedAtOnce` on the lookup, which changes this label and that branch together.
  const next = !result ? 'Continue' : result.user ? withAccount : 'Create member';

  return (
    <Sheet
      visible
      title="Add member"
      subtitle={`${store.name}. ${withInvitation ? 'Choose their job once they have accepted.' : 'Next you choose their job.'}`}
      onClose={() => confirmLeave(form.dirty, onClose)}
      closeOnBackdrop={false}
      busy={form.busy}
      onSubmit={form.submit}
      footer={<Button type="submit" fullWidth title={next} needsNetwork loading={form.busy} />}
    >
      <Stack gap="md">
        <OfflineNotice />
        <PhoneField label="Phone number" required autoFocus {...form.field('phone')} />
        {result?.user && (
          <AvatarListRow
            variant="card"
            avatarSeed={result.user.id}
            title={result.user.firstName || result.user.username}
            subtitle={result.isAddedAtOnce ? 'Keeps their own name and passcode' : 'Already has an account'}
          />
        )}
        {withInvitation && (
          <Button
            variant="ghost"
            title="Add without an invitation"
            onPress={() => setLookup({ ...result, isAddedAtOnce: true })}
          />
        )}
        {result && !result.user && (
          <>
            <Text variant="sm" tone="muted">
              Nobody has this number yet. Create their account.
            </Text>
            <Grid min={160} gap="md">
              <TextField label="First name" required autoFocus {...form.field('firstName')} />
              <TextField label="Last name" required {...form.field('lastName')} />
            </Grid>
            <PasscodeFields field={form.field} />
          </>
        )}
      </Stack>
    </Sheet>
  );
}

/** For an outlet that this device may not hold: its country, and so the dial code, comes from the cloud. */
export function AddOutletMemberSheet({ outlet, ...closing }: Adding & { outlet: { id: string; name: string } }) {
  // The form is mounted only when the country is there, because its phone field takes the dial
  // code from it as an initial value. Until then an empty sheet shows the loading state or the
  // error.
  const country = useCloudQuery(outletCountryQuery, { storeId: outlet.id });
  if (country.data) return <AddMemberSheet store={{ ...outlet, ...country.data }} {...closing} />;
  return (
    <Sheet visible title="Add member" onClose={closing.onClose}>
      <LoadState of={country}>{() => null}</LoadState>
    </Sheet>
  );
}

/**
 * Your own existing passcode is changed with the current one as proof. A first passcode, or
 * somebody else's, is set through `rotatePasscode` by outlet and member, and the current one is
 * not asked for.
 */
export function PasscodeSheet({ member, isOwn, onClose, onDone }: Closing & { member: StaffMember; isOwn: boolean }) {
  // Somebody may have found the till open.
  const asksForCurrent = isOwn && member.hasPasscode;
  const form = useForm({
    initial: { currentPasscode: '', passcode: '', confirmation: '' },
    async onSubmit({ currentPasscode, passcode, confirmation }) {
      // A refused pair ends the submit before anything is written, and the sheet stays open.
      if (!acceptsPasscode(passcode, confirmation)) return;
      if (asksForCurrent) await updatePasscode({ currentPasscode, newPasscode: passcode });
      else await staffService.rotatePasscode(member.storeId, member.memberId, passcode);
      // Reached only if the write has not thrown, so a failure shows no success message and
      // doesn't call `onDone`.
      showSuccessToast('Passcode updated');
      onDone();
    },
  });
  return (
    <Sheet
      visible
      title={member.hasPasscode ? 'Reset passcode' : 'Create passcode'}
      subtitle={member.displayName}
      onClose={onClose}
      busy={form.busy}
      onSubmit={form.submit}
      footer={<Button type="submit" fullWidth title="Save passcode" loading={form.busy} needsNetwork />}
    >
      <Stack gap="md">
        <OfflineNotice />
        {asksForCurrent && <SecretField passcode label="Current passcode" {...form.field('currentPasscode')} />}
        <PasscodeFields field={form.field} />
      </Stack>
    </Sheet>
  );
}
