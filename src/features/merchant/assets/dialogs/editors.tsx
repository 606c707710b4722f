// The create and edit dialogs. Each is mounted when it opens, and only collects: its caller saves.
import type { ReactNode } from 'react';
import { errorMessage } from '#lib/values.ts';
import { captureCurrentCoordinates } from '#platform/capabilities/location.ts';
import {
  type CatalogInput,
  filledFields,
  type SupplierInput,
  type WarehouseInput,
} from '#services/merchant/assets/save.ts';
import {
  Button,
  confirmLeave,
  FormError,
  Grid,
  OfflineNotice,
  Sheet,
  Stack,
  Switch,
  showWarningToast,
  TextField,
  useAction,
  useForm,
} from '#ui/index.ts';
import { Captioned, Hint } from '../../outlets/pieces.tsx';
import { SupplierFields, supplierTexts } from '../../suppliers/supplier-fields.tsx';

/**
 * Create and edit share one Input type and one callback: onCreate is called for an edit as well.
 */
interface EditorProps<Input> {
  /** Makes it an edit. */
  initial?: Input;
  onClose(): void;
  /** When it rejects, the dialog stays open with what was typed. */
  onCreate(input: Input): Promise<unknown>;
}

/**
 * Common logic of the three editors: form state, props for the sheet and a field helper. A field
 * missing from initial starts from its value in blank, which is why blank has to be complete. A
 * catalog edited with just a name, for example, starts with code '' and is_default false.
 */
function useEditor<Input extends { name: string }>(noun: string, blank: Required<Input>, props: EditorProps<Input>) {
  const form = useForm({
    initial: { ...blank, ...props.initial } as Required<Input>,
    onError: showWarningToast,
    // The order matters. The name is checked before anything is handed over, and the dialog closes
    // only after onCreate has resolved; a rejection skips the closing. Success goes straight to
    // props.onClose, past the question about unsaved changes.
    async onSubmit(values) {
      const input = filledFields(values) as Input;
      if (!input.name) throw new FormError({ name: 'Enter a name' });
      await props.onCreate(input);
      props.onClose();
    },
  });
  // A blank name is passed on as unfinished, separately from disabled, which depends on busy
  // alone. That is why onSubmit has to check the name itself.
  const frame = {
    title: `${props.initial ? 'Edit' : 'Create'} ${noun}`,
    saveLabel: props.initial ? 'Save changes' : `Save ${noun}`,
    unfinished: !(form.values as Input).name.trim(),
    busy: form.busy,
    onSubmit: form.submit,
    // Cancel and the sheet's own close both come through here, so unsaved changes are treated
    // alike either way.
    onClose: () => void confirmLeave(form.dirty, props.onClose),
  };
  // Wraps the form's own helper so that the text fields are locked while saving.
  const field: typeof form.field = (name) => ({ ...form.field(name), readOnly: form.busy });
  return { form, frame, field };
}

function EditorSheet(props: ReturnType<typeof useEditor>['frame'] & { hint: string; children: ReactNode }) {
  // What is left in sheet, namely title, busy, onSubmit and onClose, goes to the Sheet as it is.
  const { saveLabel, unfinished, hint, children, ...sheet } = props;
  const footer = (
    <>
      <Button variant="secondary" title="Cancel" disabled={sheet.busy} onPress={sheet.onClose} />
      <Button
        type="submit"
        title={sheet.busy ? 'Saving…' : saveLabel}
        needsNetwork
        disabled={sheet.busy}
        unfinished={unfinished}
      />
    </>
  );
  return (
    <Sheet visible width={640} closeLabel="Close" footer={footer} {...sheet}>
      <Stack gap="lg">
        <OfflineNotice />
        <Hint>{hint}</Hint>
        {children}
      </Stack>
    </Sheet>
  );
}

export function CreateCatalogModal(props: EditorProps<CatalogInput>) {
  const { form, frame, field } = useEditor('catalog', { name: '', code: '', is_default: false }, props);
  // Read from the catalog as it was passed in, not from the form. An existing default cannot be
  // switched off here, while a switch just turned on can be turned back before saving.
  const isDefault = props.initial?.is_default === true;
  return (
    <EditorSheet {...frame} hint="Product masters live on a catalog. Assign a catalog to an outlet under Outlets.">
      <TextField autoFocus required label="Catalog name" placeholder="e.g. Main retail catalog" {...field('name')} />
      <TextField label="Code (optional)" placeholder="e.g. RETAIL" autoCapitalize="characters" {...field('code')} />
      <Switch
        label="Set as default catalog"
        hint={
          isDefault
            ? 'This is the default. To change that, set another catalog as default.'
            : 'Used when an outlet has no catalog assigned. First catalog is default automatically.'
        }
        disabled={form.busy || isDefault}
        checked={form.values.is_default}
        onChange={(is_default) => form.set({ is_default })}
      />
    </EditorSheet>
  );
}

/**
 * Only the name is required to save; the code, address and coordinates may stay blank.
 */
export function CreateWarehouseModal(props: EditorProps<WarehouseInput> & { onGpsError?(message: string): void }) {
  const blank = { name: '', code: '', address_line1: '', latitude: null, longitude: null };
  const { form, frame, field } = useEditor<WarehouseInput>('warehouse', blank, props);
  // Null means not captured. The hint below compares with null because 0 is a real coordinate, and
  // it needs both values. Its six decimals are for display: 6.6885 reads 6.688500, and the form
  // keeps the number it was given.
  const { latitude, longitude } = form.values;
  // Both coordinates are set in one step, so a pair cannot mix two captures. A failed capture goes
  // to the second callback: the form is left alone, and onGpsError, if given, gets the message.
  const capture = useAction(() =>
    captureCurrentCoordinates().then(
      ({ latitude, longitude }) => form.set({ latitude, longitude }),
      (error) => props.onGpsError?.(errorMessage(error, 'Could not capture GPS coordinates.')),
    ),
  );
  return (
    <EditorSheet {...frame} hint="Warehouses are organisation stock locations. Assign them to an outlet under Outlets.">
      <TextField
        autoFocus
        required
        label="Warehouse name"
        placeholder="e.g. Kumasi Central Warehouse"
        {...field('name')}
      />
      <TextField label="Code (optional)" placeholder="e.g. KSI-DC" autoCapitalize="characters" {...field('code')} />
      <TextField label="Address" placeholder="e.g. Adum Industrial Area, Kumasi" {...field('address_line1')} />
      <Captioned label="GPS coordinates (optional)">
        <Button
          variant="secondary"
          icon="locate-outline"
          title={capture.busy ? 'Getting location…' : 'Use current location'}
          disabled={form.busy || capture.busy}
          onPress={capture.run}
        />
        <Hint>
          {latitude !== null && longitude !== null
            ? `${latitude.toFixed(6)}, ${longitude.toFixed(6)}`
            : 'Capture GPS or enter an address above.'}
        </Hint>
      </Captioned>
    </EditorSheet>
  );
}

/**
 * Name is the one field spelled out here. The other blanks come from supplierTexts and their
 * inputs from SupplierFields, which gets the same field helper and so locks with the rest while
 * saving.
 */
export function CreateSupplierModal(props: EditorProps<SupplierInput>) {
  const { frame, field } = useEditor<SupplierInput>('supplier', { name: '', ...supplierTexts() }, props);
  return (
    <EditorSheet
      {...frame}
      hint="Suppliers live in the organisation library. Assign them to an outlet under Outlets so they appear in stock receive."
    >
      <TextField autoFocus required label="Supplier name" placeholder="e.g. Volta Foods Ltd" {...field('name')} />
      <Grid align="start">
        <SupplierFields field={field} />
      </Grid>
    </EditorSheet>
  );
}
