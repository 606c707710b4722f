/*
 * Shows a form for one new warehouse, saves it with createWarehouse and then leaves the screen.
 * The right to create is asked at `storeId`, while the warehouse itself is tied to `outlet`, so
 * the two props may differ. That one answer governs the fields, the button, the banner and the
 * submit handler.
 */
import * as v from 'valibot';
import { usePermission } from '#features/auth/use-permission.ts';
import { useHeldForm } from '#features/shared/use-kept.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { createWarehouse } from '#services/warehouse/warehouses.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Button, FormScreenLayout, TextField } from '#ui/index.ts';

interface CreateWarehouseProps {
  merchantId?: string;
  /** At which the right is asked. */
  storeId?: string | null;
  /** The outlet that it is made for; without one it is the business's alone. */
  outlet?: { id: string; name: string } | null;
}

export function CreateWarehouseScreen({ merchantId, storeId, outlet }: CreateWarehouseProps) {
  const goBack = useSafeBackHandler();
  const { can, loading } = usePermission(storeId);
  const allowed = can('warehouse', 'create');
  // The key names the outlet, or the business when there is no outlet, so that what is typed for
  // one outlet is not held under another's key.
  const form = useHeldForm(`warehouse:${outlet?.id ?? merchantId}`, {
    initial: { name: '', address: '', phone: '' },
    schema: v.object({
      name: v.pipe(v.string(), v.trim(), v.nonEmpty('Enter a name')),
      address: v.string(),
      phone: v.string(),
    }),
    async onSubmit({ name, address, phone }) {
      // Both are optional. Text of blanks alone, such as "  ", trims to "" and is sent as null.
      const contact = { address_line1: address.trim() || null, phone: phone.trim() || null };
      const warehouse = { name, ...contact, merchant_id: merchantId };
      // goBack waits for the save: if createWarehouse rejects, it is never reached and the screen
      // stays open with its form.
      await createWarehouse({ ...warehouse, store_id: outlet?.id }, form.entryId);
      goBack();
    },
  });

  // While the right is still loading, the title stays "Create Warehouse" and the banner is held
  // back, so that an owner is not told "Owner Only" before the answer is in. The submit handler
  // asks `allowed` itself and does not lean on the disabled button.
  return (
    <FormScreenLayout
      title="New Warehouse"
      eyebrow={outlet?.name}
      subtitle="Create a dedicated location for receiving and distributing stock."
      onBack={goBack}
      onSubmit={() => allowed && form.submit()}
      footer={
        <Button
          type="submit"
          size="lg"
          needsNetwork
          title={allowed || loading ? 'Create Warehouse' : 'Owner Only'}
          disabled={!allowed}
          unfinished={!form.values.name.trim()}
          loading={form.busy}
        />
      }
    >
      {!loading && !allowed && (
        <Banner tone="warning" title="Owner access required">
          Only the merchant owner can create warehouse nodes for this business.
        </Banner>
      )}
      <TextField
        label="Warehouse Name"
        required
        placeholder="e.g. Central Hub, North Distribution"
        autoFocus
        readOnly={!allowed}
        {...form.field('name')}
      />
      <TextField
        label="Location / Address"
        placeholder="e.g. 123 Industrial Park"
        readOnly={!allowed}
        {...form.field('address')}
      />
      <TextField
        label="Contact Phone"
        placeholder="e.g. 555-0123"
        type="tel"
        readOnly={!allowed}
        {...form.field('phone')}
      />
    </FormScreenLayout>
  );
}

/** The step of the open outlet's set-up. */
export const FirstWarehouseScreen = () => (
  <CreateWarehouseScreen outlet={useAuthStore((state) => state.selectedStore)} />
);
