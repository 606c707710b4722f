/*
 * Creates a supplier or edits an existing one, depending on whether the route carries a supplier
 * id. The outer screen resolves the merchant, outlet and supplier, and mounts the form once there
 * is something to fill it with. Saving validates first, then either sends the changed fields or
 * creates a record, with a question in between if the name is already taken. After a save the form
 * locks, the supplier lists are refreshed and the screen goes back by itself.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useHeldForm } from '#features/shared/use-kept.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { isDeliveryWaiting, noteNewSupplier } from '#features/warehouse/create-links.ts';
import { isEmail } from '#lib/email.ts';
import { normalizePhoneDigits } from '#lib/phone.ts';
import { UserError } from '#lib/user-error.ts';
import { errorMessage, pick } from '#lib/values.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import {
  type MerchantSupplier,
  SUPPLIER_TEXTS,
  updateMerchantSupplier,
} from '#services/cloud/business/outlet-assets.ts';
import { safeOutletWizardReturn } from '#services/merchant/outlet-wizard/steps.ts';
import { suppliersQuery } from '#services/merchant/queries.ts';
import { outletSuppliersQuery } from '#services/warehouse/queries.ts';
import { warehouseService } from '#services/warehouse/warehouse-service.ts';
import {
  Button,
  confirm,
  EmptyState,
  FormError,
  FormGroup,
  FormScreenLayout,
  FormWide,
  LoadState,
  OfflineNotice,
  Switch,
  showSuccessToast,
  TextField,
} from '#ui/index.ts';
import { MerchantPage } from '../kit/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { SupplierFields, supplierTexts } from './supplier-fields.tsx';

/**
 * Leaves the success toast and the locked button in view for a moment before the screen goes back.
 */
const LEAVE_AFTER_MS = 1500;
const TEXTS = ['name', ...SUPPLIER_TEXTS] as const;

/**
 * Missing texts become empty strings for the inputs. A supplier counts as active unless the flag
 * is exactly false, so an unset flag shows as on.
 */
const valuesOf = (supplier?: MerchantSupplier) => ({
  name: supplier?.name ?? '',
  ...supplierTexts(supplier),
  is_active: supplier?.is_active !== false,
});

export function SupplierFormScreen() {
  const { supplierId, storeId, returnTo } = useRouteParams();
  const { merchantId, outlets } = useMerchantOutletPicker();
  const outlet = outlets.find(({ id }) => id === storeId);
  const goBack = useSafeBackHandler(safeOutletWizardReturn(returnTo) ?? '/merchant/suppliers');
  // A new supplier needs no list, so the query gets null instead of its arguments.
  const suppliers = useCloudQuery(suppliersQuery, supplierId && merchantId ? { merchantId } : null);
  const supplier = suppliers.data?.find(({ id }) => id === supplierId);
  // Either there is no id, so this is a new supplier, or the supplier has been found. What remains
  // is an id without a match: still loading, failed, or gone from the list. The key gives another
  // supplier a fresh form rather than the state of the one before.
  if (supplier || !supplierId)
    return (
      <SupplierForm key={supplierId} merchantId={merchantId} outlet={outlet} supplier={supplier} goBack={goBack} />
    );
  return (
    <MerchantPage onBack={goBack}>
      <LoadState shape="form" of={suppliers}>
        {() => <EmptyState icon="cube-outline" title="This supplier no longer exists." />}
      </LoadState>
    </MerchantPage>
  );
}

interface FormProps {
  /**
   * May be null while the form is shown; saving then stops with an error.
   */
  merchantId: string | null;
  /** The outlet that gets a new supplier in its list. */
  outlet?: { id: string; name: string };
  /**
   * Absent for a new supplier, and this alone decides between create and update.
   */
  supplier?: MerchantSupplier;
  goBack(): void;
}

function SupplierForm({ merchantId, outlet, supplier, goBack }: FormProps) {
  // Fixed at mount, so a later refetch of the supplier does not move the values that edits are
  // compared with.
  const [loaded] = useState(() => valuesOf(supplier));
  const [saved, setSaved] = useState(false);
  const [isForDelivery] = useState(isDeliveryWaiting);

  const form = useHeldForm(`supplier:${supplier?.id ?? merchantId}`, {
    initial: loaded,
    failure: 'Could not save this supplier.',
    async onSubmit({ is_active, ...texts }) {
      // A second submit in the pause before leaving would otherwise save again.
      if (saved) return;
      // Checks apply to a text that is filled in and differs from the loaded one. An old phone
      // number that would fail today therefore does not block a change of address, and clearing it
      // is allowed.
      const isNew = (field: (typeof TEXTS)[number]) => texts[field].trim() && texts[field] !== loaded[field];
      const errors = {
        ...(!texts.name.trim() && { name: 'Enter a name' }),
        ...(isNew('contact_phone') &&
          normalizePhoneDigits(texts.contact_phone).length < 3 && { contact_phone: 'Enter a phone number' }),
        ...(isNew('contact_email') &&
          !isEmail(texts.contact_email) && { contact_email: 'Enter a valid email address' }),
      };
      if (Object.keys(errors).length > 0) throw new FormError(errors);
      if (!merchantId) throw new UserError('No organisation context. Open Control Centre, then add a supplier.');
      if (supplier) {
        // Only what was changed: a colleague may have mended another field meanwhile.
        const changed = TEXTS.filter((field) => texts[field] !== loaded[field]);
        // Texts go out trimmed, and an emptied one as null. If only the phone was cleared, the
        // update holds `contact_phone: null` plus, under `loaded`, the opening values of the phone
        // and of `is_active`.
        await updateMerchantSupplier(merchantId, supplier.id, {
          ...Object.fromEntries(changed.map((field) => [field, texts[field].trim() || null])),
          ...(is_active !== loaded.is_active && { is_active }),
          loaded: pick(form.opened, [...changed, 'is_active']),
        });
      } else {
        const { name, ...details } = texts;
        const entry = { merchant_id: merchantId, store_id: outlet?.id, vendor_name: name, ...details };
        // Both attempts below carry the same entry id, and the id of the supplier that comes back
        // is noted for the delivery flow.
        const create = async (supplier: Parameters<typeof warehouseService.createSupplier>[0]) =>
          noteNewSupplier((await warehouseService.createSupplier(supplier, form.entryId)).id);
        try {
          await create(entry);
        } catch (error) {
          // A name already in use is the one failure answered here; others go on to the form.
          // Declining puts the error on the name field, and accepting repeats the request with
          // `use_existing`.
          if (!(error instanceof ApiError && error.code === 'SUPPLIER_EXISTS')) throw error;
          const answers = { confirmText: 'Use it', cancelText: 'Change the name' };
          if (!(await confirm('Use the one you have?', errorMessage(error), answers)))
            throw new FormError({ name: 'You have a supplier of this name' });
          await create({ ...entry, use_existing: true });
        }
      }
      setSaved(true);
      showSuccessToast('Supplier saved');
      // Not awaited, so a slow refresh does not keep the form busy after the save has succeeded.
      void refreshQueries(suppliersQuery, outletSuppliersQuery);
    },
  });

  // Calls the newest `goBack` without making it a dependency, so a new function on a later render
  // does not restart the timer.
  const leave = useEffectEvent(goBack);
  useEffect(() => {
    if (!saved) return;
    const timer = setTimeout(leave, LEAVE_AFTER_MS);
    // Going back by hand unmounts the form and cancels the timer, which would otherwise navigate a
    // second time.
    return () => clearTimeout(timer);
  }, [saved]);

  return (
    <FormScreenLayout
      eyebrow={outlet?.name}
      subtitle={
        isForDelivery ? 'Your delivery is kept as you typed it.' : 'Shared by every outlet that it is assigned to.'
      }
      onBack={goBack}
      onSubmit={form.submit}
      footer={
        <Button type="submit" size="lg" title="Save supplier" needsNetwork loading={form.busy} disabled={saved} />
      }
    >
      <OfflineNotice />
      <FormGroup>
        <FormWide>
          <TextField label="Name" required autoFocus={!supplier} {...form.field('name')} />
        </FormWide>
        <SupplierFields field={form.field} />
      </FormGroup>
      {supplier && (
        <Switch
          label="Active"
          hint="An inactive supplier is not offered when stock is received."
          checked={form.values.is_active}
          onChange={(is_active) => form.set({ is_active })}
        />
      )}
    </FormScreenLayout>
  );
}
