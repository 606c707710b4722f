/*
 * Lists a store's invitation links, creates new ones and shows one link as a QR code and as text.
 * A single piece of state in the screen decides which sheet is open, so the form and a link's
 * sheet cannot be open together. After a successful create the form hands the new invitation to
 * that state, and its link sheet takes the form's place. Creating and switching off both refresh
 * the invitations query, while the partners query supplies names for the titles and choices for
 * the form.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { qrDataUrl } from '#lib/qr.ts';
import { dotted } from '#lib/values.ts';
import { copyText } from '#platform/share.ts';
import {
  createPartnerInvite,
  disablePartnerInvite,
  INVITE_STATUS_LABELS,
  inviteSummary,
  type PartnerInvite,
  parseOptionalWholeNumber,
} from '#services/partners/invitations.ts';
import { partnerErrorMessage } from '#services/partners/partner-text.ts';
import type { Partner } from '#services/partners/partners-api.ts';
import { partnerInvitesQuery, partnersQuery } from '#services/partners/queries.ts';
import {
  Banner,
  Button,
  confirm,
  confirmLeave,
  EmptyState,
  Grid,
  ListRow,
  type Loadable,
  LoadState,
  Sheet,
  Stack,
  Switch,
  showErrorToast,
  showSuccessToast,
  showWarningToast,
  Text,
  TextField,
  useForm,
  VirtualList,
} from '#ui/index.ts';
import { PartnerSelect } from './partner-select.tsx';
import { PartnersPage, useGatedScope } from './partners-frame.tsx';
import { NoPartners } from './partners-list-screen.tsx';

/**
 * Takes the fallback text first and returns the error handler, so the result can be passed both as
 * onError and as the rejection handler of a promise.
 */
const failureToast = (fallback: string) => (error: unknown) =>
  showErrorToast(partnerErrorMessage(error, fallback), { duration: 'long' });

export function InvitationsScreen() {
  const { storeId, canUpdate } = useGatedScope();
  const invites = useCloudQuery(partnerInvitesQuery, { storeId });
  const partners = useCloudQuery(partnersQuery, { storeId });
  // Undefined means no sheet, 'form' the sheet for a new link, and an object the sheet of that
  // invitation. The object is the one held when the row was pressed or the link created, so a
  // later refresh of the list does not change a sheet that is already open.
  const [open, setOpen] = useState<'form' | PartnerInvite>();
  const close = () => setOpen(undefined);
  // Partner names come from a separate query, so a title can be drawn before its partner is known
  // and gain the name later. When joining name and label gives nothing, the title is 'Invitation'.
  const titleOf = ({ partner_id, label }: PartnerInvite) =>
    dotted(partners.data?.find(({ id }) => id === partner_id)?.name, label) || 'Invitation';

  return (
    <PartnersPage
      subtitle="A shopper who opens a link joins its partner, or asks to."
      onRefresh={invites.reload}
      actions={
        canUpdate && <Button size="chrome" icon="add" title="New link" needsNetwork onPress={() => setOpen('form')} />
      }
    >
      <LoadState of={invites} empty={<EmptyState icon="mail-outline" title="No invitation links yet" />}>
        {(rows) => (
          <VirtualList
            surface
            label="Invitations"
            rows={rows}
            renderRow={(invite) => (
              <ListRow
                showChevron
                title={titleOf(invite)}
                subtitle={inviteSummary(invite)}
                muted={invite.status !== 'active'}
                note={INVITE_STATUS_LABELS[invite.status]}
                onPress={() => setOpen(invite)}
              />
            )}
          />
        )}
      </LoadState>
      {open === 'form' && <InviteForm partners={partners} onCreated={setOpen} onClose={close} />}
      {typeof open === 'object' && <InviteSheet title={titleOf(open)} invite={open} onClose={close} />}
    </PartnersPage>
  );
}

/**
 * The partners arrive as a Loadable and not as an array, so the form itself can show that they are
 * loading or that there are none yet. The parent unmounts the form through either callback.
 */
interface InviteFormProps {
  partners: Loadable<Partner[]>;
  onCreated(invite: PartnerInvite): void;
  onClose(): void;
}

function InviteForm({ partners, onCreated, onClose }: InviteFormProps) {
  const { storeId } = useGatedScope();
  // Kept for the life of the sheet, so a second try after a failed request carries the same id.
  const [formId] = useState(newSyncUuid);
  // There is no schema here; onSubmit does the checking. The numbers are held as text because an
  // empty field has a meaning of its own. Untouched, the form asks for a link that lasts 30 days,
  // has no limit on uses and needs approval.
  const form = useForm({
    initial: { partnerId: null as string | null, label: '', days: '30', uses: '', needsApproval: true },
    failure: 'Could not create the invitation.',
    onError: (message) => showErrorToast(message, { duration: 'long' }),
    // Each check returns before the request, so a refused form stays open with its values and the
    // user sees one warning at a time, the missing partner first.
    async onSubmit({ partnerId, label, days, uses, needsApproval }) {
      // The second argument is the upper bound. Undefined marks text that cannot be used, which
      // the checks below turn into a warning, whereas an empty field passes them and means no
      // expiry or no limit. So '30' is accepted as days and '400' is not.
      const [expires_in_days, max_uses] = [
        parseOptionalWholeNumber(days, 365),
        parseOptionalWholeNumber(uses, 100_000),
      ];
      if (!partnerId) return showWarningToast('Choose a partner first.');
      // Compare with undefined exactly: a looser test for a missing value would also refuse the
      // empty field, which is allowed.
      if (expires_in_days === undefined)
        return showWarningToast('Expiry must be 1 to 365 days, or empty for no expiry.');
      if (max_uses === undefined) return showWarningToast('Max uses must be a whole number, or empty for no limit.');
      const rules = { requires_approval: needsApproval, expires_in_days, max_uses };
      // A label of nothing but spaces is sent as null.
      const input = { partner_id: partnerId, label: label.trim() || null, ...rules };
      // Swaps this form for the new link's sheet, using the invitation from the answer, so the
      // link can be shown before the list has been read again. That is why the refresh below is
      // not awaited.
      onCreated(await createPartnerInvite(storeId, input, formId));
      showSuccessToast('Invitation link created');
      void refreshQueries(partnerInvitesQuery);
    },
  });
  const footer = <Button type="submit" title="Create link" needsNetwork loading={form.busy} />;
  return (
    <Sheet
      visible
      title="New invitation link"
      busy={form.busy}
      footer={footer}
      onSubmit={form.submit}
      onClose={() => confirmLeave(form.dirty, onClose)}
    >
      <LoadState of={partners} empty={<NoPartners reason="Create a partner first, then invite its people." />}>
        {(all) => (
          <Stack>
            <PartnerSelect
              partners={all.filter((partner) => partner.is_active)}
              value={form.values.partnerId}
              onChange={(partnerId) => form.set({ partnerId })}
            />
            <TextField label="Label" placeholder="e.g. Staff notice board" {...form.field('label')} />
            <Grid min={140}>
              <TextField label="Expiry in days" placeholder="No expiry" inputMode="numeric" {...form.field('days')} />
              <TextField label="Max uses" placeholder="No limit" inputMode="numeric" {...form.field('uses')} />
            </Grid>
            <Switch
              label="Needs approval"
              hint="Without it, whoever has the link gets the partner's prices."
              checked={form.values.needsApproval}
              onChange={(needsApproval) => form.set({ needsApproval })}
            />
          </Stack>
        )}
      </LoadState>
    </Sheet>
  );
}

/** On white in every theme, or a camera cannot read it. */
const LinkQrCode = ({ value, size = 180 }: { value: string; size?: number }) => (
  <img
    alt="Invitation QR code"
    src={qrDataUrl(value, size)}
    width={size}
    height={size}
    style={{ alignSelf: 'center', boxSizing: 'content-box', padding: 8, borderRadius: 12, background: 'white' }}
  />
);

/**
 * An active link gets the QR code and the buttons; for other statuses a banner takes the code's
 * place and the footer is absent. The address itself is shown in both cases.
 */
function InviteSheet({ title, invite, onClose }: { title: string; invite: PartnerInvite; onClose(): void }) {
  const { storeId, canUpdate } = useGatedScope();
  const isActive = invite.status === 'active';
  // The sheet closes as part of the write, after it succeeds. If the request fails, closing is
  // skipped and the sheet stays open under the error toast.
  const disable = useCloudWrite(() => disablePartnerInvite(storeId, invite.id).then(onClose), {
    refreshes: [partnerInvitesQuery],
    onError: failureToast('Could not switch the invitation off.'),
  });
  // Runs the write only after a yes. The button's loading state follows the write and not the
  // question, so it does not spin while the dialog waits.
  async function askToDisable() {
    const question = 'Nobody can join with it afterwards. Those who have joined stay.';
    if (await confirm('Switch this link off?', question, { confirmText: 'Switch off', destructive: true })) {
      await disable.run();
    }
  }
  // Both handlers go to the same then, so the failure toast answers a failed copy and not an error
  // thrown while showing the success toast.
  const copy = () =>
    copyText(invite.url).then(() => showSuccessToast('Link copied'), failureToast('Could not copy the link.'));
  const footer = isActive && (
    <>
      {canUpdate && (
        <Button variant="secondary" title="Switch off" needsNetwork loading={disable.busy} onPress={askToDisable} />
      )}
      <Button icon="copy-outline" title="Copy link" onPress={copy} />
    </>
  );
  return (
    <Sheet visible title={title} subtitle={inviteSummary(invite)} width={440} footer={footer} onClose={onClose}>
      <Stack>
        {isActive ? (
          <LinkQrCode value={invite.url} />
        ) : (
          <Banner tone="warning">This link is {INVITE_STATUS_LABELS[invite.status].toLowerCase()}.</Banner>
        )}
        <Text variant="sm" mono align="center" style={{ overflowWrap: 'anywhere', userSelect: 'all' }}>
          {invite.url}
        </Text>
      </Stack>
    </Sheet>
  );
}
