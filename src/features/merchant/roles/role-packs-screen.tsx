/*
 * Lists a merchant's role packs, shows the chosen one, and creates, edits or deletes packs.
 * PackList owns the query and decides whether the editor is open; the detail panel just reports
 * presses back to it. The editor works on a draft of its own, compares it with the values it
 * opened with, and refreshes the shared pack query after a save attempt. Deleting goes through a
 * confirmation and then reloads the list.
 */
import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { toggled } from '#lib/values.ts';
import { apiErrorMessage } from '#services/cloud/api-error.ts';
import { merchantRolesQuery, rolePacksQuery } from '#services/merchant/queries.ts';
import {
  BEYOND_OWN_RIGHTS,
  CAPABILITIES,
  createRolePack,
  type RolePack,
  rolePackService,
  saveRolePack,
} from '#services/merchant/role-packs.ts';
import {
  Button,
  Card,
  Checkbox,
  confirm,
  confirmLeave,
  LoadState,
  OfflineNotice,
  PageStats,
  Row,
  Section,
  Sheet,
  Stack,
  showAlert,
  Text,
  TextField,
  useAction,
  useForm,
} from '#ui/index.ts';
import { MerchantGradientButton, RecordBrowser, RecordIdentity, WithMerchant } from '../kit/index.ts';

/**
 * One item gives "1 extra capability"; 0 or 3 give "0 extra capabilities" and "3 extra
 * capabilities".
 */
const capabilities = ({ items }: RolePack) => `${items.length} extra capabilit${items.length === 1 ? 'y' : 'ies'}`;

export const RolePacksScreen = () => <WithMerchant>{(id) => <PackList merchantId={id} />}</WithMerchant>;

function PackList({ merchantId }: { merchantId: string }) {
  const packs = useCloudQuery(rolePacksQuery, { merchantId });
  // Undefined means closed, an empty object a new pack, and an object with a pack an edit of that
  // pack.
  const [editing, setEditing] = useState<{ pack?: RolePack }>();

  // Nothing is sent unless the question is confirmed. The error handler is the second argument of
  // then, so it answers for a failed delete and not for a failed reload, which would otherwise be
  // reported as "Delete failed".
  const remove = useAction(async ({ id, name }: RolePack) => {
    const question = `Delete "${name}"? Staff assigned this pack will lose those permissions.`;
    if (!(await confirm('Delete pack', question, { confirmText: 'Delete', destructive: true }))) return;
    await rolePackService
      .deletePack(merchantId, id)
      .then(packs.reload, (error) => showAlert('Delete failed', apiErrorMessage(error, 'Could not delete pack')));
  });

  // The name and description are lower-cased for the search but the query is not, so it has to
  // arrive in lower case to match. PackEditor is mounted only while editing is set, which gives
  // each opening a fresh draft and a fresh form id.
  return (
    <>
      <RecordBrowser
        of={packs}
        page={{
          subtitle: 'Extra rights that stack on top of a job, shared by all outlets.',
          actions: (
            <MerchantGradientButton
              compact
              label="New pack"
              needsNetwork
              icon="add"
              iconPosition="start"
              onPress={() => setEditing({})}
            />
          ),
        }}
        searchPlaceholder="Search packs…"
        matches={({ name, description }, query) => `${name} ${description ?? ''}`.toLowerCase().includes(query)}
        countLine={(count) => `${count} PACK${count === 1 ? '' : 'S'}`}
        empty="No role packs yet."
        rowOf={(pack) => ({ sign: 'key-outline', title: pack.name, subtitle: capabilities(pack) })}
        detailTitle="Role pack"
        emptyDetail={{
          icon: 'key-outline',
          title: 'Select a pack',
          description: 'Choose a row to see what it allows.',
        }}
      >
        {(pack) => (
          <PackDetailPanel pack={pack} onEdit={() => setEditing({ pack })} onDelete={() => void remove.run(pack)} />
        )}
      </RecordBrowser>
      {editing && <PackEditor merchantId={merchantId} pack={editing.pack} onClose={() => setEditing(undefined)} />}
    </>
  );
}

function PackDetailPanel({ pack, onEdit, onDelete }: { pack: RolePack; onEdit(): void; onDelete(): void }) {
  // The row's subtitle and the line here share the capabilities helper, so the count reads the
  // same in both. A role without a display name is shown by its key.
  const { id, name, description, items } = pack;
  return (
    <>
      <RecordIdentity sign="key-outline" id={id} name={name} line={capabilities(pack)} />
      <PageStats
        even
        items={[
          { label: 'Roles', value: String(items.length) },
          { label: 'Description', value: description ? 'Yes' : 'No' },
          { label: 'Shared', value: 'All outlets' },
        ]}
      />
      {description && (
        <Section title="Description">
          <Card>{description}</Card>
        </Section>
      )}
      <Section title="Capabilities in pack">
        <Card>
          <Stack gap="md">
            {items.length === 0 && <Text tone="muted">No roles stacked in this pack.</Text>}
            {items.map(({ role_id, role_key, display_name }) => (
              <Stack key={role_id} gap={2}>
                <Text weight="semiBold">{display_name ?? role_key}</Text>
                <Text variant="sm" tone="muted">
                  {CAPABILITIES[role_key ?? '']}
                </Text>
              </Stack>
            ))}
          </Stack>
        </Card>
      </Section>
      <Row>
        <Button variant="secondary" icon="create-outline" title="Edit pack" needsNetwork onPress={onEdit} />
        <Button variant="dangerSoft" icon="trash-outline" title="Delete" needsNetwork onPress={onDelete} />
      </Row>
    </>
  );
}

function PackEditor({ merchantId, pack, onClose }: { merchantId: string; pack?: RolePack; onClose(): void }) {
  const roles = useCloudQuery(merchantRolesQuery, { merchantId });
  // Made once per opened editor and passed to createRolePack. Pressing Save again after a failed
  // creation therefore sends the same id, not a new one.
  const [formId] = useState(newSyncUuid);
  // A snapshot of the pack at opening, never updated. It is the form's starting point and also
  // goes to saveRolePack beside the draft, so both measure changes against the same values. A new
  // pack starts with no roles.
  const [loaded] = useState({
    name: pack?.name ?? '',
    description: pack?.description ?? '',
    roleIds: pack?.items.map(({ role_id }) => role_id) ?? [],
  });
  const form = useForm({
    initial: loaded,
    // Both checks end the submit before any request, with the sheet still open and the draft
    // intact. A name of spaces alone counts as missing.
    async onSubmit(draft) {
      if (!draft.name.trim())
        return showAlert('Name required', 'Give this pack a name so you can reuse it across stores.');
      if (draft.roleIds.length === 0) return showAlert('Select roles', 'Stack at least one micro-role into this pack.');
      // An existing pack is saved against the snapshot; without one the draft is created under the
      // form's id.
      const saving = pack
        ? saveRolePack(merchantId, pack.id, loaded, draft)
        : createRolePack(merchantId, draft, formId);
      // The sheet closes on success alone. A failure is turned into an alert here instead of being
      // thrown, which is why the refresh below runs in both cases.
      await saving.then(onClose, (error) => showAlert('Save failed', apiErrorMessage(error, 'Could not save pack')));
      // Also after a failure: the name may have been saved before the roles were refused.
      void refreshQueries(rolePacksQuery);
    },
  });
  const { roleIds } = form.values;

  // Closing goes through confirmLeave with the dirty flag, whereas a successful save calls onClose
  // directly. Roles that are already loaded override the query's needsNetwork, so the checkboxes
  // stay visible offline instead of giving way to a notice.
  return (
    <Sheet
      visible
      title={pack ? 'Edit pack' : 'New pack'}
      onClose={() => confirmLeave(form.dirty, onClose)}
      busy={form.busy}
      onSubmit={form.submit}
      footer={<Button type="submit" fullWidth title="Save" needsNetwork loading={form.busy} />}
    >
      <Stack gap="md">
        <OfflineNotice />
        <TextField label="Name" required autoFocus={!pack} {...form.field('name')} />
        <TextField label="Description" {...form.field('description')} />
        <Section title="Capabilities">
          <LoadState of={{ ...roles, needsNetwork: roles.needsNetwork && !roles.data }}>
            {(all) =>
              all
                .filter(({ role_kind }) => role_kind === 'micro')
                .map(({ id, role_key, display_name, grantable }) => {
                  // A right that the user cannot grant is locked unless the pack already held it
                  // at opening. The test reads the pack and not the draft, so such a role can be
                  // unticked and ticked again before saving. For a new pack there are no earlier
                  // items, and grantable alone decides.
                  const locked = !grantable && !pack?.items.some(({ role_id }) => role_id === id);
                  return (
                    <Checkbox
                      key={id}
                      label={display_name ?? role_key}
                      hint={locked ? BEYOND_OWN_RIGHTS : CAPABILITIES[role_key]}
                      checked={roleIds.includes(id)}
                      onChange={() => form.set({ roleIds: toggled(roleIds, id) })}
                      disabled={locked}
                    />
                  );
                })
            }
          </LoadState>
        </Section>
      </Stack>
    </Sheet>
  );
}
