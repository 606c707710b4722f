import { useState } from 'react';
import { productService } from '#services/catalog/product-service.ts';
import { allocateUniqueSku } from '#services/catalog/products/codes.ts';
import type { ProductDetails } from '#services/catalog/products/product-details.ts';
import {
  checkDetailsEdit,
  checkPriceEdit,
  type DetailInputs,
  EditRefusal,
  type PriceInputs,
  saveProductEdits,
  storedDetailInputs,
  storedPriceInputs,
} from '#services/catalog/products/product-edits.ts';
import { classifyProductSaveError, USE_NEW_SKU_ACTION_LABEL } from '#services/catalog/products/save-errors.ts';
import { showAlert, showInfo, useAction } from '#ui/index.ts';

export const refusePricing = () =>
  showInfo('Read-only access', 'Only store owners and managers can update product pricing.');

const refuseMasters = () =>
  showInfo('Master fields locked', 'Product masters are edited in Control Centre by catalog managers.');

const PRICE_SAVED = 'Product pricing has been updated successfully.';
const DETAILS_SAVED = 'Product details were saved and queued for sync.';

/** Only what was typed is held. The rest follows the stored row, so a save never undoes another device's change. */
function useInputs<Inputs extends object>(stored: Inputs) {
  const [typed, setTyped] = useState<Partial<Inputs>>({});
  const values = { ...stored, ...typed };
  const set = (changes: Partial<Inputs>) => setTyped((before) => ({ ...before, ...changes }));
  return {
    values,
    set,
    dirty: JSON.stringify(values) !== JSON.stringify(stored),
    clear: () => setTyped({}),
    field: <Name extends keyof Inputs>(name: Name) => ({
      value: values[name],
      onChange: (value: Inputs[Name]) => set({ [name]: value } as unknown as Partial<Inputs>),
    }),
  };
}

export type ProductEditor = ReturnType<typeof useProductEditor>;

export function useProductEditor(details: ProductDetails, may: { price: boolean; masters: boolean }) {
  const { product } = details;
  const price = useInputs<PriceInputs>(storedPriceInputs(details));
  const master = useInputs<DetailInputs>(storedDetailInputs(details));

  async function fillInNewSku(): Promise<void> {
    const scope = { storeId: product.store_id, merchantId: product.merchant_id, excludeProductId: product.id };
    const isTaken = async (sku: string) => (await productService.findProductBySku({ ...scope, sku })) !== null;
    master.set({ sku: await allocateUniqueSku({ name: master.values.name.trim() || product.name, isTaken }) });
  }

  function showFailure(error: unknown) {
    if (error instanceof EditRefusal) return showInfo(error.title, error.message);
    console.error('[ProductDetailScreen] Failed to save:', error);
    const fallback = master.dirty ? 'Unable to update product details right now.' : 'Unable to update price right now.';
    const { kind, title, message } = classifyProductSaveError(error, fallback);
    if (kind !== 'sku') return showInfo(title, master.dirty ? message : fallback);
    showAlert(title, message, [
      { text: 'OK', style: 'cancel' },
      { text: USE_NEW_SKU_ACTION_LABEL, onPress: fillInNewSku },
    ]);
  }

  const save = useAction(async () => {
    if (price.dirty && !may.price) return refusePricing();
    if ((master.dirty || !price.dirty) && !may.masters) return refuseMasters();
    try {
      const newPrice = price.dirty ? checkPriceEdit(details, price.values) : null;
      const newDetails = master.dirty ? await checkDetailsEdit(details, master.values) : null;
      const edits = [newPrice, newDetails].filter((edit) => edit !== null);
      if (edits.length === 0) return showInfo('No Changes', 'Update at least one product detail before saving.');
      await saveProductEdits(product, edits);
      price.clear();
      master.clear();
      const said = [newPrice && PRICE_SAVED, newDetails && DETAILS_SAVED].filter(Boolean).join(' ');
      showInfo(newPrice ? 'Price Updated' : 'Details Updated', said);
    } catch (error) {
      showFailure(error);
    }
  });

  const priceCents = price.values.priceCents ?? product.price_cents;
  return { price, master, priceCents, may, save, dirty: price.dirty || master.dirty };
}
