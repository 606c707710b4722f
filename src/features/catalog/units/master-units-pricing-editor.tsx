/*
 * Loads a product's units into a draft, lets the form change it, and saves it on request. The
 * first draft comes from storage, a given payload, a guessed name or a demo value; from then on
 * each change replaces the draft in the stored edit. Saving checks the draft, resolves it to a
 * payload, has the owner write the units, and then writes the volume prices. An owner can draw the
 * buttons itself and save through the ref.
 */
import { type ReactNode, type Ref, useImperativeHandle, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoredEdit } from '#features/shared/use-stored-edit.ts';
import { sleep } from '#lib/async.ts';
import {
  type CatalogUnit,
  guessBaseUnitFromProductName,
  loadGlobalUnitCatalog,
  unitNamed,
} from '#services/catalog/units/unit-catalog.ts';
import type { UomConfiguratorPayload } from '#services/catalog/units/unit-payload.ts';
import {
  draftFromPayload,
  packDraftOf,
  resolveUnitsDraft,
  type UnitsDraft,
  unitsDraftProblem,
  unitsOfDraft,
} from '#services/catalog/units/units-draft.ts';
import { loadUnitsDraft, persistProductPriceTiers } from '#services/warehouse/unit-setup.ts';
import { Button, LoadState, Row, Stack, showInfo, Text, useAction, useConfirmLeave } from '#ui/index.ts';
import type { PackSectionProps } from './pack-section.tsx';
import { reportLoadFailure, reportSaveFailure } from './unit-alerts.ts';
import styles from './units.module.css';
import { UnitsForm } from './units-form.tsx';

const TAG = '[MasterUnitsPricingEditor]';
const DEMO_SAVE_MS = 300;

export const UNSAVED_UNITS = 'You have unsaved unit or price edits. Leave without saving?';

export interface UnitsEditorHandle {
  hasUnsavedChanges: boolean;
  /** For an owner that draws its own button. */
  save(): Promise<void>;
}

interface EditorProps {
  mode: 'edit' | 'readonly-preview' | 'create';
  productId?: string;
  productName?: string;
  initialBaseUnitName?: string;
  initialPayload?: UomConfiguratorPayload;
  demoMode?: boolean;
  /**
   * Writes the units. The volume prices are written after it. `opened` is what stood there when the edit began. False: it
   * was called off.
   */
  onSave(payload: UomConfiguratorPayload, opened?: UomConfiguratorPayload): Promise<unknown>;
  /** Both are written. */
  onSaved?(base: UnitsDraft['base']): void;
  onCancel?(): void;
  noteOn?: PackSectionProps['noteOn'];
  /** Places the form and its buttons; by default one under the other. */
  frame?(form: ReactNode, footer: ReactNode): ReactNode;
  ref?: Ref<UnitsEditorHandle>;
}

/**
 * Tries the sources in a fixed order: demo value, stored product, blank start, payload. Demo mode
 * thus wins even when a product id is given, and a payload counts in create mode or where there is
 * no product id.
 */
async function firstDraft(
  props: EditorProps,
  loadCatalog: () => Promise<CatalogUnit[]>,
  db?: LocalDb,
): Promise<UnitsDraft> {
  const { mode, productId, productName = '', initialBaseUnitName = '', initialPayload, demoMode } = props;
  // Starts with an opened base card and no packs. The empty otherTiers list matters: unitCard
  // passes a unit's volume prices on when that list is present, and an empty array counts as
  // present.
  const startWith = (name: string, sellPriceCents?: number): UnitsDraft => ({
    base: { ...packDraftOf(unitNamed([], name), { sellPriceCents }), expanded: true },
    packs: [],
    otherTiers: [],
  });
  if (demoMode) return startWith('Bottle', 2500);
  if (mode !== 'create' && productId) return loadUnitsDraft(productId, loadCatalog, initialBaseUnitName, db);
  // The given name goes first, then a guess from the product's name. If both fail, the base starts
  // without a name.
  if (!initialPayload)
    return startWith(initialBaseUnitName.trim() || (guessBaseUnitFromProductName(productName) ?? ''));
  const units = await loadCatalog();
  // A unit that the catalog does not know keeps its id as its name, so it still appears in the
  // form.
  return draftFromPayload(initialPayload, (uomId) => units.find(({ id }) => id === uomId)?.name ?? uomId, []);
}

const stacked = (form: ReactNode, footer: ReactNode) => (
  <Stack gap="group">
    {form}
    <Row justify="flex-end">{footer}</Row>
  </Stack>
);

/** A product's base unit, its packs and their volume prices. Give it a `key` where the product may change. */
export function MasterUnitsPricingEditor(props: EditorProps) {
  const { mode, productId, demoMode, onSave, onSaved, onCancel, noteOn, frame = stacked, ref } = props;
  // Starts the load once, on mount. The promise is shared, so the first draft and the sheet for
  // adding packs wait for the same catalog and do not load it twice.
  const [catalogLoad] = useState(() => loadGlobalUnitCatalog(TAG));
  const loadCatalog = () => catalogLoad;
  const stored = useLocalQuery(
    (db) => firstDraft(props, loadCatalog, db).catch((error) => reportLoadFailure(TAG, error)),
    [mode, productId],
  );
  const edit = useStoredEdit(stored.data);
  // Kept apart from the draft because opening or closing a card also writes to the draft, and that
  // must not count as unsaved work.
  const [dirty, setDirty] = useState(false);
  useConfirmLeave(dirty && !demoMode, { message: UNSAVED_UNITS });
  const draft = edit.value;
  const isReadonly = mode === 'readonly-preview';

  // Nothing is cleared until both writes have succeeded. A problem in the draft, a cancelled save
  // or an error leaves the draft and its unsaved mark as they were, so the user can go on and save
  // again.
  const save = useAction(async () => {
    if (!draft) return;
    if (demoMode) return sleep(DEMO_SAVE_MS).then(() => setDirty(false));
    const problem = unitsDraftProblem(draft);
    if (problem) return showInfo(problem.title, problem.message);
    try {
      // Taken in edit mode alone, since a new product has no earlier state to compare with.
      const opened = mode === 'edit' && edit.opened ? unitsOfDraft(edit.opened) : undefined;
      const { payload, tiers } = await resolveUnitsDraft(draft);
      // The comparison is strict: a callback that resolves to nothing counts as having written,
      // and just false stops the save.
      if ((await onSave(payload, opened?.payload)) === false) return;
      // Comes after the units, because the volume prices refer to them. Without a product id this
      // write is skipped.
      if (productId && tiers) await persistProductPriceTiers(productId, tiers, opened?.tiers);
      edit.clear();
      setDirty(false);
      // The base gets the id from the payload, as that is the one handed over for writing.
      onSaved?.({ ...draft.base, id: payload.baseUomId });
    } catch (error) {
      reportSaveFailure(TAG, error);
    }
  });
  // Has no dependency list, so the handle is renewed with each render and does not keep an old
  // dirty flag or save function.
  useImperativeHandle(ref, () => ({ hasUnsavedChanges: dirty, save: save.run }));

  const form = (
    <LoadState shape="form" of={stored}>
      {(loaded) => (
        <Stack gap="lg" inert={save.busy}>
          <div>
            <Text as="h2" weight="bold">
              How you buy and sell it
            </Text>
            <Text as="p" variant="sm" tone="muted">
              Price one item, then add the packs that it comes in.
            </Text>
          </div>
          <UnitsForm
            draft={draft ?? loaded}
            loadCatalog={loadCatalog}
            initialRecent={demoMode ? ['Carton', 'Box'] : []}
            isReadonly={isReadonly}
            noteOn={noteOn}
            onChange={(next, isEdit = true) => {
              // The draft takes view changes too, so an opened card stays open. The unsaved mark
              // follows just for real edits.
              edit.change(next);
              if (isEdit) setDirty(true);
            }}
          />
        </Stack>
      )}
    </LoadState>
  );
  // False until the draft is there and for a preview, so a custom frame must cope with an empty
  // footer.
  const footer = draft && !isReadonly && (
    <>
      <div className={styles.standing} role="status">
        <Text as="p" weight="semiBold">
          {dirty ? 'Unsaved changes' : 'Nothing to save'}
        </Text>
        <Text as="p" variant="sm" tone="muted">
          Outlet prices stay.
        </Text>
      </div>
      {onCancel && <Button size="lg" variant="secondary" title="Cancel" disabled={save.busy} onPress={onCancel} />}
      <Button size="lg" title="Save units" loading={save.busy} onPress={save.run} />
    </>
  );
  return frame(form, footer);
}
