/*
 * Provides the dialogs that create, edit, switch off and delete a merchant's assets. `AssetEditor`
 * picks a form by type and gives it a save built by `saving`, while the two removal dialogs run
 * their action through `useConfirmed`. Every success ends in `succeeded`, which shows a message
 * and refreshes the lists that may have changed.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { newSyncUuid, randomHex } from '#lib/ids.ts';
import { errorMessage } from '#lib/values.ts';
import { canDeactivateFromProductsList } from '#services/auth/permissions/jobs.ts';
import { merchantCatalogsQuery } from '#services/catalog/queries.ts';
import { merchantAssetsQuery } from '#services/merchant/assets/queries.ts';
import type { AssetType, MerchantAsset } from '#services/merchant/assets/records.ts';
import { assetConfirmCopy, deleteMerchantAsset, retireMerchantProduct } from '#services/merchant/assets/remove.ts';
import {
  type Edited,
  type SupplierInput,
  saveCatalog,
  saveSupplier,
  saveWarehouse,
} from '#services/merchant/assets/save.ts';
import { catalogCountsQuery } from '#services/merchant/outlet-config/queries.ts';
import { showSuccessToast, showWarningToast, useAction } from '#ui/index.ts';
import { useMerchantOutletPicker } from '../use-outlet-picker.ts';
import { ASSET_TYPE_META } from './asset-types.tsx';
import { ConfirmDeleteModal } from './dialogs/confirmations.tsx';
import { CreateCatalogModal, CreateSupplierModal, CreateWarehouseModal } from './dialogs/editors.tsx';
import { CreateAssetModal } from './dialogs/starters.tsx';

interface DialogProps {
  merchantId: string;
  onClose(): void;
}

function succeeded(message: string): void {
  showSuccessToast(message);
  // Not awaited, so a dialog can close without waiting for the lists.
  void refreshQueries(merchantAssetsQuery, merchantCatalogsQuery, catalogCountsQuery);
}

/** Creates an asset of `type`, or edits `asset`. */
export function AssetEditor({
  merchantId,
  type,
  asset,
  onClose,
}: DialogProps & { type: AssetType; asset?: MerchantAsset }) {
  const editor = asset?.editor;
  // Made once per opened dialog and sent with each save, so a second try after a failure carries
  // the same id as the first.
  const [formId] = useState(newSyncUuid);
  // Builds the props that the three forms share. `NoInfer` makes `save` alone decide the input
  // type, so `initial` is checked against it and cannot widen it.
  const saving = <Input extends { name: string }>(
    save: (merchantId: string, input: Input, edited: Edited<Input> | undefined, formId: string) => Promise<unknown>,
    initial: NoInfer<Input> | undefined,
  ) => ({
    initial,
    onClose,
    async onCreate(input: Input) {
      // The id and the initial values go along only when editing; for a new asset the argument is
      // undefined. A failed save throws from here to the form, and the success message is never
      // reached.
      await save(merchantId, input, asset && initial && { id: asset.entityId, initial }, formId);
      succeeded(`${ASSET_TYPE_META[type].label} “${input.name}” saved.`);
    },
  });

  if (type === 'catalog') {
    // The check on `kind` narrows the editor to the catalog's fields. Without an asset there is no
    // editor, and the form starts with no initial values.
    const was = editor?.kind === type ? editor : undefined;
    const initial = was && { name: was.name, code: was.code, is_default: was.isDefault };
    return <CreateCatalogModal {...saving(saveCatalog, initial)} />;
  }
  if (type === 'warehouse') {
    const was = editor?.kind === type ? editor : undefined;
    const initial = was && {
      name: was.name,
      code: was.code,
      address_line1: was.address,
      latitude: was.latitude,
      longitude: was.longitude,
    };
    return <CreateWarehouseModal {...saving(saveWarehouse, initial)} onGpsError={showWarningToast} />;
  }
  if (type === 'supplier') {
    const was = editor?.kind === type ? editor : undefined;
    // `Required` makes the compiler insist on every supplier field, so one added to the input
    // later cannot be forgotten here and missed when editing.
    const initial: Required<SupplierInput> | undefined = was && {
      name: was.name,
      contact_name: was.contactName,
      contact_phone: was.contactPhone,
      contact_email: was.contactEmail,
      address: was.address,
      description: was.description,
    };
    return <CreateSupplierModal {...saving(saveSupplier, initial)} />;
  }
  // The types left over have pages of their own: a product goes to its add page, anything else to
  // the team page.
  const goOn = () => router.push(type === 'product' ? '/merchant/add-product' : '/merchant/team');
  return <CreateAssetModal type={type} onClose={onClose} onCreate={goOn} />;
}

/**
 * Closes only after success. On failure the dialog stays open under a warning, so the user can try
 * again or cancel. The result is meant to be spread into `ConfirmDeleteModal`.
 */
function useConfirmed(act: () => Promise<{ message: string }>, failure: string, onClose: () => void) {
  const { run, busy } = useAction(async () => {
    try {
      succeeded((await act()).message);
      onClose();
    } catch (error) {
      showWarningToast(errorMessage(error, failure));
    }
  });
  return { busy, onClose, onConfirm: () => void run() };
}

/** Switches a product on or off, archives a catalog, deletes a supplier. */
export function AssetRemoval({ merchantId, asset, onClose }: DialogProps & { asset: MerchantAsset }) {
  const { loading, unresolved, role, can } = usePermission(useMerchantOutletPicker().storeId);
  const dialog = useConfirmed(() => deleteMerchantAsset(merchantId, asset), 'Delete failed.', onClose);
  // Worked out from the rights at the picked outlet, including whether they are still loading or
  // unresolved.
  const mayChangeStatus = canDeactivateFromProductsList({
    loading,
    unresolved,
    membershipRole: role,
    salesRepReadOnly: role === 'agent',
    canUpdateOrDelete: can('products', 'update') || can('products', 'delete'),
  });
  function confirm() {
    // Only products are held to this check here; the other types go straight to the action.
    if (asset.type !== 'product' || mayChangeStatus) return dialog.onConfirm();
    showWarningToast('Only owners and managers can change product status.');
    onClose();
  }
  // `onConfirm` must come after the spread of `dialog`, whose own `onConfirm` would otherwise skip
  // the check.
  return <ConfirmDeleteModal {...assetConfirmCopy(asset)} {...dialog} onConfirm={confirm} />;
}

/**
 * Unlike `AssetRemoval`, asks for a code to be typed before it deletes. The code is drawn once
 * when the dialog opens, so it does not change under the user's hands while typing.
 */
export function ProductRetirement({ merchantId, asset, onClose }: DialogProps & { asset: MerchantAsset }) {
  // Hexadecimal, so there is no letter O to mistake for a zero.
  const [code] = useState(() => randomHex(3).toUpperCase());
  const retire = () => retireMerchantProduct(merchantId, asset, asset.name);
  return (
    <ConfirmDeleteModal
      title="Delete product?"
      message={`“${asset.name}” leaves every outlet for good, with its stock. Past sales keep its name.`}
      confirmAsCode
      confirmPhrase={code}
      {...useConfirmed(retire, 'Could not delete product.', onClose)}
    />
  );
}
