/*
 * Edits all the units of one product as a single draft and saves them together. The rows and the
 * base unit are read from the local database into `edit`, and the handlers on the screen replace
 * the draft through `edit.change`. Nothing is written to the product until Save has passed
 * validation. A sheet beside it creates shared units, after which the shared catalogue is reloaded
 * so that the new one can be chosen.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { ProductNotHere, useIsElsewhere } from '#features/catalog/detail/product-not-here.tsx';
import { showSaveFailure } from '#features/inventory/show-save-failure.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoredEdit } from '#features/shared/use-stored-edit.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { newSyncUuid } from '#lib/ids.ts';
import { UserError } from '#lib/user-error.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { createGlobalUnit } from '#services/catalog/global-units.ts';
import { productService } from '#services/catalog/product-service.ts';
import { loadGlobalUnitCatalog } from '#services/catalog/units/unit-catalog.ts';
import { toggleUnitFlag, type UnitRow, unitSettingsProblem } from '#services/warehouse/unit-settings.ts';
import { getProductUomStack, saveProductUomStack } from '#services/warehouse/unit-stacks.ts';
import {
  Button,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  FormScreenLayout,
  Grid,
  LoadState,
  OfflineNotice,
  SearchableSelect,
  SelectField,
  Sheet,
  Stack,
  showInfo,
  TextField,
  useAction,
  useConfirmLeave,
  useForm,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { UnitRowCard } from './unit-row-card.tsx';

/**
 * Rows and base unit change as one value: a handler that alters one must pass the other along, or
 * it is lost from the draft.
 */
interface Draft {
  rows: UnitRow[];
  baseUomId: string | null;
}

/**
 * The four `is_default_` flags are missing here because `addUnit` derives them from whether the
 * unit is the first.
 */
const NEW_ROW = {
  allow_buying: true,
  allow_selling: true,
  pos_enabled: true,
  marketplace_enabled: true,
  warehouse_enabled: true,
};

async function readSettings(productId: string, db?: LocalDb) {
  const [rows, product] = await Promise.all([getProductUomStack(productId, db), productService.getById(productId, db)]);
  // The product's own base unit wins. Without one, the row with a factor of exactly 1 is taken:
  // factors 12 and 1 give the second row's unit. With neither, it is null.
  const baseUomId = product?.base_uom_id ?? rows.find((row) => row.conversion_factor === 1)?.uom_id ?? null;
  return { rows, baseUomId, name: product?.name, merchantId: product?.merchant_id };
}

export function ProductUnitSettingsScreen() {
  const { id } = useRouteParams();
  // The key remounts the editor when the route moves to another product, so an open sheet does not
  // carry over.
  return id ? <UnitSettings key={id} productId={id} /> : null;
}

function UnitSettings({ productId }: { productId: string }) {
  const goBack = useSafeBackHandler('/warehouse/catalogue');
  const stored = useLocalQuery((db) => readSettings(productId, db), [productId]);
  // When true, the form gives way to `ProductNotHere` and the Save button is left out.
  const isElsewhere = useIsElsewhere(stored.data?.merchantId);
  const shared = useLocalQuery((db) => loadGlobalUnitCatalog(undefined, db), []);
  const edit = useStoredEdit<Draft>(stored.data, `units:${productId}`);
  const [creating, setCreating] = useState(false);
  // Stands in until there is a draft, so the code below can read `rows` without a check.
  const { rows, baseUomId }: Draft = edit.value ?? { rows: [], baseUomId: null };
  const setRows = (rows: UnitRow[]) => edit.change({ rows, baseUomId });
  // The shared catalogue comes first, then the name stored with the row. A row added on this
  // screen has no `uom_name`, so it shows "Unit" if the catalogue lacks it.
  const nameOf = (uomId: string) =>
    shared.data?.find(({ id }) => id === uomId)?.name ?? rows.find((row) => row.uom_id === uomId)?.uom_name ?? 'Unit';

  function addUnit(uom_id: string): void {
    // The first unit becomes the base, with a factor of 1 and all four defaults. Later ones leave
    // the base and the defaults as they are.
    const isFirst = rows.length === 0;
    const defaults = {
      is_default_buy: isFirst,
      is_default_sell: isFirst,
      is_default_pos: isFirst,
      is_default_marketplace: isFirst,
    };
    // One past the highest order in use, where a missing order counts as 0. Orders 0 and 2 give 3,
    // while the number of rows would give 2 again. The -1 makes the first row 0.
    const display_order = Math.max(-1, ...rows.map((row) => row.display_order ?? 0)) + 1;
    // A later unit starts with factor 0, which its card shows as an empty field to be filled in.
    const row = { ...NEW_ROW, ...defaults, uom_id, display_order, conversion_factor: isFirst ? 1 : 0 };
    edit.change({ rows: [...rows, row], baseUomId: isFirst ? uom_id : baseUomId });
  }

  const save = useAction(async () => {
    // The stored rows go in beside the edited ones. A problem ends the save before anything is
    // written, and the draft stays.
    const problem = unitSettingsProblem(rows, nameOf, baseUomId, stored.data?.rows);
    if (problem) return showInfo('Validation required', problem);
    try {
      // Passes on `edit.opened` with its rows repeated under `stack`. When there is none, the
      // falsy value goes through as it is.
      const opened = edit.opened && { ...edit.opened, stack: edit.opened.rows };
      const { success } = await saveProductUomStack(productId, rows, baseUomId, opened);
      // Thrown so that a refused save takes the same path as a failed one.
      if (!success) throw new UserError('The cloud did not take the units.');
    } catch (error) {
      // Returning here skips `edit.clear()`, so the edits survive for another try.
      return showSaveFailure(error, 'Failed to save.');
    }
    // Must come after the save has succeeded, because it drops the draft.
    edit.clear();
    showInfo('Success', 'Unit settings saved successfully.');
  });

  // Does not hold the user back while a save is running.
  useConfirmLeave(edit.isEdited && !save.busy);

  // Units already in the list are not offered again. Each may stand there once only, as `uom_id`
  // is the React key and what a toggle finds its row by.
  const addable = shared.data?.filter(({ id }) => !rows.some((row) => row.uom_id === id)) ?? [];
  return (
    <FormScreenLayout
      subtitle={stored.data?.name ?? WORDS_TO_COME}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onBack={goBack}
      footer={stored.data && !isElsewhere && <Button size="lg" title="Save" loading={save.busy} onPress={save.run} />}
    >
      <LoadState shape="form" of={stored} isEmpty={() => isElsewhere} empty={<ProductNotHere />}>
        {() => (
          <>
            <Grid align="end">
              <SelectField
                label="Base unit"
                options={rows.map(({ uom_id }) => ({ id: uom_id, label: nameOf(uom_id) }))}
                value={baseUomId}
                onChange={(baseUomId) => edit.change({ rows, baseUomId })}
              />
              <SearchableSelect
                label="Add a unit"
                placeholder="Choose a shared unit"
                options={addable.map(({ id, name, abbr }) => ({ id, label: name, meta: abbr }))}
                value={null}
                onChange={addUnit}
              />
              <Button
                variant="secondary"
                icon="add"
                title="New shared unit"
                needsNetwork
                onPress={() => setCreating(true)}
              />
            </Grid>
            {rows.map((row) => (
              <UnitRowCard
                key={row.uom_id}
                row={row}
                name={nameOf(row.uom_id)}
                isBase={row.uom_id === baseUomId}
                isBaseSoldInParts={rows.some((base) => base.uom_id === baseUomId && base.is_fractional)}
                onChange={(fields) => setRows(rows.map((each) => (each === row ? { ...row, ...fields } : each)))}
                onToggle={(flag) => setRows(toggleUnitFlag(rows, row.uom_id, flag))}
                onRemove={() => setRows(rows.filter((each) => each !== row))}
              />
            ))}
          </>
        )}
      </LoadState>
      {creating && <SharedUnitSheet onClose={() => setCreating(false)} onCreated={shared.reload} />}
    </FormScreenLayout>
  );
}

/**
 * Creates a unit in the shared catalogue, not on the product: the user still has to pick it under
 * "Add a unit".
 */
function SharedUnitSheet({ onClose, onCreated }: { onClose(): void; onCreated(): void }) {
  const { isOnline } = useNetworkStatus();
  // Made once for as long as the sheet is open, so a second try after a failure sends the same id,
  // not a new one.
  const [formId] = useState(newSyncUuid);
  const form = useForm({
    initial: { name: '', abbreviation: '', type: 'count' },
    async onSubmit(typed) {
      // Trimmed before the check, so a name of spaces counts as empty.
      const [name, abbreviation] = [typed.name.trim(), typed.abbreviation.trim()];
      if (!name || !abbreviation) return showInfo('Required', 'Name and abbreviation are required.');
      try {
        await createGlobalUnit({
          id: formId,
          name,
          abbreviation,
          type: typed.type.trim() || 'count',
          conversion_factor: 1,
          is_active: true,
        });
      } catch (error) {
        // Leaves the sheet open with what was typed, as `onClose` is not reached.
        return showSaveFailure(error, 'Failed to create shared unit.');
      }
      // Starts the reload of the shared catalogue, so that the new unit can appear among the
      // options.
      onCreated();
      onClose();
    },
  });
  return (
    <Sheet
      visible
      title="New shared unit"
      busy={form.busy}
      onClose={onClose}
      onSubmit={form.submit}
      footer={<Button type="submit" fullWidth title="Create unit" loading={form.busy} disabled={!isOnline} />}
    >
      <Stack gap="md">
        <OfflineNotice>Connect to create a shared unit.</OfflineNotice>
        <TextField label="Name" required placeholder="Crate" autoFocus {...form.field('name')} />
        <TextField label="Abbreviation" required placeholder="crt" {...form.field('abbreviation')} />
        <TextField label="Type" hint="count, weight, volume or length" {...form.field('type')} />
      </Stack>
    </Sheet>
  );
}
