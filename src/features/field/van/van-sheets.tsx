// The short tasks of the manager's Van Inventory: create, assign, rename, delete.

import { useState } from 'react';
import * as v from 'valibot';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { errorMessage } from '#lib/values.ts';
import { vanAssigneesQuery } from '#services/field/queries.ts';
import {
  assignFieldStock,
  createFieldStock,
  deleteFieldStock,
  renameFieldStock,
} from '#services/field/van/field-stock-api.ts';
import { vanInventoryDeleteConfirmMatches, vanInventoryDeleteConfirmPhrase } from '#services/field/van/van-names.ts';
import { suggestedRepStockName } from '#services/inventory/field-stock-api.ts';
import {
  Avatar,
  Button,
  IconButton,
  ListRow,
  LoadState,
  SelectField,
  Sheet,
  Stack,
  showAlert,
  showSuccessToast,
  Text,
  TextField,
  useAction,
  useForm,
} from '#ui/index.ts';
import { type VanRow, vanTitleWithSlug } from './van-rows.ts';
import { changeVan, changeVanAsking } from './van-writes.ts';

interface SheetProps {
  storeId: string;
  row: VanRow;
  onClose(): void;
}

/**
 * Option id for a bag without a rep. `repOf` finds nobody under it, so `assigned_user_id` goes out
 * undefined and the name suggestion is made without a rep's name.
 */
const NOBODY = 'nobody';

export function CreateVanSheet({ storeId, onClose }: Omit<SheetProps, 'row'>) {
  const reps = useCloudQuery(vanAssigneesQuery, { storeId });
  const repOf = (id: string) => reps.data?.find(({ userId }) => userId === id);
  // Made once for as long as the sheet is mounted. The repeat after a confirm question and another
  // press after a failure send the same id, so the attempts can be recognised as one creation; a
  // new id for each would make them look like separate bags.
  const [formId] = useState(newSyncUuid);
  const form = useForm({
    initial: { repId: NOBODY, name: '' },
    async onSubmit(values) {
      const rep = repOf(values.repId);
      // A name of blanks only is trimmed to nothing and gives way to the suggestion, which is the
      // same text the field shows as its placeholder for the chosen rep.
      const name = values.name.trim() || suggestedRepStockName(rep?.displayName);
      // Called with an empty object first, and with `confirm_in_use` only after the user has
      // agreed. The rest of the body and the form id are the same both times.
      const create = (agreed: object) =>
        createFieldStock(storeId, { name, assigned_user_id: rep?.userId, ...agreed }, formId);
      // On a failure or a declined question the sheet stays open with what was entered.
      if (await changeVanAsking(create)) onClose();
    },
  });
  // Empty while the reps load or when they cannot be read. 'Unassigned' is added separately below,
  // so a bag can be created even then.
  const options = (reps.data ?? []).map(({ userId, displayName }) => ({ id: userId, label: displayName }));
  return (
    <Sheet
      visible
      title="Create Van Inventory"
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={<Button type="submit" size="lg" title="Create" needsNetwork loading={form.busy} />}
    >
      <Stack>
        <SelectField
          label="Sales Rep"
          options={[{ id: NOBODY, label: 'Unassigned' }, ...options]}
          {...form.field('repId')}
          error={reps.error && errorMessage(reps.error)}
        />
        <TextField
          label="Name"
          maxLength={100}
          placeholder={suggestedRepStockName(repOf(form.values.repId)?.displayName)}
          {...form.field('name')}
        />
      </Stack>
    </Sheet>
  );
}

/**
 * There is no submit button here: pressing a name sends the assignment at once, and the sheet
 * closes only if the change was made.
 */
export function AssignVanSheet({ storeId, row, onClose }: SheetProps) {
  const reps = useCloudQuery(vanAssigneesQuery, { storeId });
  // Leaves out the present holder. With reps A, B and C and the bag at B, the sheet offers A and
  // C; if B is the only rep, it says there is no other. The result stays undefined while there is
  // no data, so that loading is not taken for an empty list.
  const others = reps.data?.filter(({ userId }) => userId !== row.assigned_user_id);
  const assign = useAction(async (assigned_user_id: string) => {
    if (await changeVanAsking((agreed) => assignFieldStock(storeId, row.id, { assigned_user_id, ...agreed })))
      onClose();
  });
  return (
    <Sheet
      visible
      flush
      title={row.assigned_user_id ? 'Reassign' : 'Assign'}
      subtitle={vanTitleWithSlug(row)}
      busy={assign.busy}
      onClose={onClose}
    >
      <LoadState
        of={{ ...reps, data: others }}
        empty={`No ${row.assigned_user_id ? 'other ' : ''}Sales Rep at this outlet`}
      >
        {(members) =>
          members.map(({ userId, displayName }) => (
            <ListRow
              key={userId}
              leading={<Avatar name={displayName} seed={userId} />}
              title={displayName}
              onPress={() => assign.run(userId)}
            />
          ))
        }
      </LoadState>
    </Sheet>
  );
}

export function RenameVanSheet({ storeId, row, onClose }: SheetProps) {
  // The schema trims before it checks, so a name of blanks is refused with 'Enter a name', and
  // `onSubmit` gets the trimmed name for both the request and the toast. A row without a name
  // starts with an empty field.
  const form = useForm({
    initial: { name: row.name ?? '' },
    schema: v.object({ name: v.pipe(v.string(), v.trim(), v.nonEmpty('Enter a name')) }),
    async onSubmit(body) {
      // `changeVan` has already told of the failure, so this only keeps the sheet open and skips
      // the success toast.
      if (!(await changeVan(() => renameFieldStock(storeId, row.id, body)))) return;
      showSuccessToast(`Renamed to ${body.name}`);
      onClose();
    },
  });
  return (
    <Sheet
      visible
      title="Rename"
      subtitle={vanTitleWithSlug(row)}
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={<Button type="submit" size="lg" title="Save" needsNetwork loading={form.busy} />}
    >
      <TextField label="Name" required autoFocus maxLength={100} {...form.field('name')} />
    </Sheet>
  );
}

/**
 * Deletes only after the phrase for this row has been typed. The placeholder shows that phrase,
 * and automatic capitals, correction and completion are turned off so that the text stays as
 * typed.
 */
function DeleteVanSheet({ storeId, row, onClose }: SheetProps) {
  const [typed, setTyped] = useState('');
  const phrase = vanInventoryDeleteConfirmPhrase(row);
  const matches = vanInventoryDeleteConfirmMatches(typed, phrase);
  const remove = useAction(async () => {
    // The match is tested here as well as on the button, because the sheet's own submit runs this
    // action too. A mismatch does nothing and leaves the sheet open.
    if (matches && (await changeVan(() => deleteFieldStock(storeId, row.id)))) onClose();
  });
  return (
    <Sheet
      visible
      title="Delete Van Inventory"
      subtitle={vanTitleWithSlug(row)}
      busy={remove.busy}
      onClose={onClose}
      onSubmit={remove.run}
      footer={
        <>
          <Button size="lg" variant="secondary" title="Cancel" disabled={remove.busy} onPress={onClose} />
          <Button
            type="submit"
            size="lg"
            variant="danger"
            title="Delete permanently"
            needsNetwork
            disabled={!matches}
            loading={remove.busy}
          />
        </>
      }
    >
      <Stack>
        <Text as="p">This cannot be undone. Type the slug to confirm.</Text>
        <TextField
          label="Slug"
          labelAt="hidden"
          placeholder={phrase}
          autoFocus
          autoCapitalize="off"
          autoCorrect="off"
          autoComplete="off"
          value={typed}
          onChange={setTyped}
        />
      </Stack>
    </Sheet>
  );
}

/**
 * Puts two steps before a deletion: the menu, then the sheet with the typed phrase. The sheet is
 * mounted only while confirming, so each opening starts with an empty field. `van` carries the
 * outlet id and the row on to it unchanged.
 */
export function VanInventoryDeleteControls({ disabled, ...van }: Omit<SheetProps, 'onClose'> & { disabled: boolean }) {
  const [isConfirming, setConfirming] = useState(false);
  const more = () =>
    showAlert('More', vanTitleWithSlug(van.row), [
      { text: 'Delete this location', style: 'destructive', onPress: () => setConfirming(true) },
      { text: 'Cancel', style: 'cancel' },
    ]);
  return (
    <>
      <IconButton icon="ellipsis-horizontal" label="More Van Inventory actions" disabled={disabled} onPress={more} />
      {isConfirming && <DeleteVanSheet {...van} onClose={() => setConfirming(false)} />}
    </>
  );
}
