/*
 * Lists a merchant's institutions and lets the user create, select, manage or delete them. The
 * cloud list passes through `usePendingRows`, which puts unsaved creations and deletions over it,
 * and the cards are drawn from that result. Creating goes through a form in a sheet; managing
 * stores an id, from which the open institution is looked up on each render and handed to
 * `InstitutionSheet`. Selection, the open id and unsaved department edits are held in
 * `Institutions`, so they survive the closing of either sheet.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useNextEntry } from '#features/shared/use-next-entry.ts';
import { router } from '#features/shell/navigation.tsx';
import { nowMs } from '#lib/time.ts';
import { UserError } from '#lib/user-error.ts';
import { dotted } from '#lib/values.ts';
import { apiErrorMessage, hasApiStatus } from '#services/cloud/api-error.ts';
import { getDepartmentLabel } from '#services/customers/institutions.ts';
import {
  type DepartmentEdit,
  type Institution,
  institutionService,
  institutionSlug,
} from '#services/merchant/institutions.ts';
import { institutionsQuery } from '#services/merchant/queries.ts';
import {
  AvatarListRow,
  Banner,
  Button,
  Card,
  confirm,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  FormError,
  IconButton,
  LoadState,
  OfflineNotice,
  Row,
  Sheet,
  Stack,
  showAlert,
  TextField,
  useForm,
} from '#ui/index.ts';
import { MerchantGradientButton, MerchantPage, WithMerchant } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { InstitutionSheet } from './institution-sheet.tsx';
import styles from './institutions.module.css';
import { reportFailure } from './report-failure.ts';
import { usePendingRows } from './use-pending-rows.ts';

export const BuyerInstitutionsScreen = () => <WithMerchant>{() => <Institutions />}</WithMerchant>;

function Institutions() {
  // Not the open outlet as such: that may belong to the user's other business.
  const { storeId, loading } = useMerchantOutletPicker();
  // While the outlets are loading and none is known yet, the query gets null instead of arguments.
  // Once loading has ended it is asked even if `storeId` is null, so a business without outlets
  // gets past this point too.
  const list = useCloudQuery(institutionsQuery, loading && !storeId ? null : { storeId });
  const rows = usePendingRows(list);
  const [selectedId, setSelectedId] = useState<string>();
  const [openId, setOpenId] = useState<string>();
  const [creating, setCreating] = useState(false);
  // Keyed by department id and kept here because closing the institution sheet unmounts it; edits
  // kept only in there would be lost.
  const [edits, setEdits] = useState<Partial<Record<string, DepartmentEdit>>>({});
  // Placeholders come first, so a new institution appears at the top until the reloaded list takes
  // over.
  const shown = [...rows.added, ...rows.kept];
  // Looked up by id instead of storing the object, so the sheet gets fresh data after each reload
  // and disappears when its row is deleted. Placeholders aren't searched: they have no cloud id to
  // manage.
  const open = rows.kept.find(({ id }) => id === openId);

  const form = useForm({
    initial: { name: '', slug: '' },
    // Checks the input, shows a placeholder, then waits for the create and the reload. The slug is
    // tested after `institutionSlug` has converted it, so text that converts to nothing counts as
    // missing.
    async onSubmit(typed) {
      const [name, slug] = [typed.name.trim(), institutionSlug(typed.slug)];
      if (!name || !slug)
        return showAlert('Validation Error', 'Please enter both an institution name and a unique slug.');
      if (!storeId)
        return showAlert('Store Required', 'No active store selected. Please switch to a store and try again.');
      // This very object is what `rows.added.includes` finds when a card is drawn and what the
      // hook filters out afterwards, both by identity; a copy would match neither. The `temp-` id
      // serves as the React key meanwhile.
      const placeholder = {
        id: `temp-${nowMs()}`,
        name,
        slug,
        status: 'pending',
        role: null,
        is_branch: false,
        minimum_order_cents: 0,
        notices: null,
      };
      try {
        await rows.add(placeholder, institutionService.create({ name, slug, store_id: storeId }, entryId));
      } catch (error) {
        console.error('Failed to create institution:', error);
        const message = apiErrorMessage(error, 'Failed to create institution.');
        // A 409 is shown at the slug field, where the user can correct it; other failures become a
        // general form error. Throwing also skips the two calls below, so the sheet stays open
        // with the typed values.
        throw hasApiStatus(error, 409) ? new FormError({ slug: message }) : new UserError(message);
      }
      beginNext();
      close();
    },
  });
  // Used after a successful create, and it clears the form. Dismissing the sheet only sets
  // `creating` to false, so a half-typed entry is still there when it is opened again.
  function close() {
    setCreating(false);
    form.reset();
  }
  // `onSubmit` above reads `entryId` and `beginNext` although they are declared here. That works
  // because it runs after the render has finished; reading them while `useForm` is being called
  // would throw.
  const [entryId, beginNext] = useNextEntry(rows.kept, close);

  async function remove(institution: Institution): Promise<void> {
    const { id, name } = institution;
    if (
      !(await confirm('Delete Institution', `Are you sure you want to delete ${name}?`, {
        confirmText: 'Delete',
        destructive: true,
      }))
    )
      return;
    // The delete request starts only after the confirmation, and the row is hidden at once. If it
    // fails, `usePendingRows` brings the row back and rethrows; the catch here turns that into an
    // alert, so `remove` itself doesn't reject.
    await rows.remove(id, institutionService.remove(id, institution)).catch((error) => {
      reportFailure('Failed to delete institution:', error, 'Failed to delete institution. Changes reverted.');
    });
  }

  return (
    <MerchantPage
      subtitle="Business clients whose people buy at your outlets."
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onRefresh={list.reload}
      actions={
        <MerchantGradientButton
          compact
          label="New"
          needsNetwork
          icon="add"
          iconPosition="start"
          onPress={() => setCreating(true)}
        />
      }
    >
      <PartnerInvitesNotice />
      <LoadState of={list} empty="No institutions yet." isEmpty={() => shown.length === 0}>
        {() => (
          <Card padded={false}>
            {shown.map((institution) => (
              <InstitutionCard
                key={institution.id}
                institution={institution}
                pending={rows.added.includes(institution)}
                selected={institution.id === selectedId}
                onSelect={() => setSelectedId(institution.id)}
                onManage={() => {
                  // Managing also selects, so the card is still marked after the sheet closes.
                  setSelectedId(institution.id);
                  setOpenId(institution.id);
                }}
                onDelete={() => void remove(institution)}
              />
            ))}
          </Card>
        )}
      </LoadState>
      <Sheet
        visible={creating}
        title="New institution"
        onClose={() => setCreating(false)}
        busy={form.busy}
        onSubmit={form.submit}
        footer={<Button type="submit" fullWidth title="Create" needsNetwork loading={form.busy} />}
      >
        <Stack gap="md">
          <OfflineNotice />
          <TextField label="Name" required autoFocus {...form.field('name')} />
          <TextField
            label="Slug"
            required
            prefix="@"
            hint="A short, unique name for links."
            autoCapitalize="none"
            {...form.field('slug')}
          />
        </Stack>
      </Sheet>
      {open && (
        <InstitutionSheet
          key={open.id}
          institution={open}
          storeId={storeId}
          edits={edits}
          keep={(departmentId, edit) => setEdits((all) => ({ ...all, [departmentId]: edit }))}
          onClose={() => setOpenId(undefined)}
        />
      )}
    </MerchantPage>
  );
}

function PartnerInvitesNotice() {
  return (
    <Banner
      title="Invite people with Partners"
      action={
        <IconButton
          icon="arrow-forward"
          label="Open partner invitations"
          onPress={() => router.push('/merchant/partners/invitations')}
        />
      }
    >
      Online sign-up links now come from Partners → Invitations (QR code, phone check, optional approval, expiry and
      limits). Links you already shared keep working until they expire.
    </Banner>
  );
}

interface CardProps {
  institution: Institution;
  /** The cloud doesn't know it yet. */
  pending: boolean;
  /**
   * Only marks the card; it doesn't open anything.
   */
  selected: boolean;
  onSelect(): void;
  onManage(): void;
  onDelete(): void;
}

/**
 * While `pending` is true the row press and all three buttons are off, because the temporary id
 * means nothing to the cloud. A status other than "active" is shown as it comes, in the warning
 * tone; a placeholder therefore reads "pending".
 */
function InstitutionCard({ institution, pending, selected, onSelect, onManage, onDelete }: CardProps) {
  const { id, name, slug, role, status, is_branch } = institution;
  return (
    <div className={styles.institution}>
      <AvatarListRow
        variant="inset"
        avatarSeed={id}
        title={name}
        subtitle={dotted(`@${slug}`, role, is_branch && `${getDepartmentLabel(institution)} Label`)}
        trailingBadge={status === 'active' ? 'Active' : status}
        badgeTone={status === 'active' ? 'neutral' : 'warning'}
        showChevron
        selected={selected}
        onPress={pending ? undefined : onManage}
      />
      <Row gap={0} className={styles.buttons}>
        <IconButton
          icon={selected ? 'checkmark-circle' : 'radio-button-off'}
          label={`${selected ? 'Selected' : 'Select'} ${name}`}
          disabled={pending}
          onPress={onSelect}
        />
        <IconButton icon="settings-outline" label={`Manage ${name}`} disabled={pending} onPress={onManage} />
        <IconButton
          icon="trash-outline"
          variant="danger"
          label={`Delete ${name}`}
          needsNetwork
          disabled={pending}
          onPress={onDelete}
        />
      </Row>
    </div>
  );
}
