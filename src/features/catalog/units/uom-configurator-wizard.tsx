/*
 * Runs the guided set-up as a form. `load` brings the unit catalog and the starting answers,
 * useStoredEdit holds the answers as they are changed, and GuidedQuestions shows them. Saving
 * checks the answers, resolves them against the same catalog into a payload and hands that to
 * onSave.
 */
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoredEdit } from '#features/shared/use-stored-edit.ts';
import { guidedSetupProblem, resolveGuidedSetup, setupFromPayload } from '#services/catalog/units/guided-setup.ts';
import { unitNamed } from '#services/catalog/units/unit-catalog.ts';
import type { UomConfiguratorPayload } from '#services/catalog/units/unit-payload.ts';
import { loadGuidedSetup, readSharedUnits } from '#services/warehouse/unit-setup.ts';
import {
  Button,
  confirmLeave,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  FormScreenLayout,
  LoadState,
  showInfo,
  useAction,
  useConfirmLeave,
} from '#ui/index.ts';
import { GuidedQuestions } from './guided-questions.tsx';
import { reportLoadFailure, reportSaveFailure } from './unit-alerts.ts';

const TAG = '[UomConfiguratorWizard]';

interface WizardProps {
  mode: 'edit' | 'readonly-preview' | 'create';
  productId?: string;
  productName?: string;
  initialPayload?: UomConfiguratorPayload;
  /** `opened` is what stood there when the edit began. False: it was called off. */
  onSave(payload: UomConfiguratorPayload, opened?: UomConfiguratorPayload): Promise<unknown>;
  onCancel(): void;
}

/**
 * Stored answers are read only for a product that exists. Create mode, or a missing productId,
 * starts from initialPayload and the shared units instead. Both ways give the same pair of catalog
 * and setup, so the rest need not know which was taken.
 */
async function load({ mode, productId, productName, initialPayload }: WizardProps, db?: LocalDb) {
  if (mode !== 'create' && productId) return loadGuidedSetup(productId, productName, db);
  const catalog = await readSharedUnits();
  return { catalog, setup: setupFromPayload(initialPayload, catalog) };
}

/** Sets a product's units up by three questions. It writes nothing: `onSave` does. */
export function UomConfiguratorWizard(props: WizardProps) {
  const { mode, productId, productName, onSave, onCancel } = props;
  const stored = useLocalQuery(
    (db) => load(props, db).catch((error) => reportLoadFailure(TAG, error)),
    [mode, productId],
  );
  // The product id is part of the key, so the edit of one product is not taken for that of
  // another.
  const edit = useStoredEdit(stored.data?.setup, productId && `guided-units:${productId}`);
  const isReadonly = mode === 'readonly-preview';

  const save = useAction(async () => {
    const setup = edit.value;
    // Repeats the conditions of the save button, so that a submit arriving by another way does
    // nothing.
    if (!stored.data || !setup || isReadonly) return;
    const problem = guidedSetupProblem(setup);
    if (problem) return showInfo(problem.title, problem.message);
    try {
      const { catalog } = stored.data;
      // Only edit mode has an earlier state to pass on. If the catalog knows its base unit merely
      // as a fallback, that state counts as not stored, and onSave gets undefined for `opened`.
      const shown = mode === 'edit' ? edit.opened : undefined;
      const isStored = shown && !unitNamed(catalog, shown.baseUnit).isFallback;
      const opened = isStored ? await resolveGuidedSetup(shown, catalog) : undefined;
      // Compared with false exactly, because onSave may resolve to anything: a caller that returns
      // nothing has saved. Called off, the function ends before the edit is cleared.
      if ((await onSave(await resolveGuidedSetup(setup, catalog), opened)) === false) return;
      // Comes last, so a save that fails or is called off leaves the answers in place for another
      // try.
      edit.clear();
    } catch (error) {
      reportSaveFailure(TAG, error);
    }
  });

  // The guard is down while a save runs, since onSave may itself lead away from the screen.
  useConfirmLeave(edit.isEdited && !save.busy);
  const leave = () => confirmLeave(edit.isEdited, onCancel);
  return (
    <FormScreenLayout
      title="Guided set-up"
      subtitle={productName}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onBack={leave}
      onSubmit={save.run}
      footer={
        <>
          <Button size="lg" variant="secondary" title="Cancel" disabled={save.busy} onPress={leave} />
          <Button
            size="lg"
            type="submit"
            title="Save units"
            disabled={!stored.data || isReadonly}
            loading={save.busy}
          />
        </>
      }
    >
      <LoadState shape="form" of={stored}>
        {({ setup }) => (
          <GuidedQuestions setup={edit.value ?? setup} disabled={isReadonly || save.busy} onChange={edit.change} />
        )}
      </LoadState>
    </FormScreenLayout>
  );
}
