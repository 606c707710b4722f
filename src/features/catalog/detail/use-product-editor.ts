/*
 * Holds the unsaved edits of a product's price, master fields and units, and saves them together.
 * Typed values lie over the stored row, and the typed price and cost are laid over the units draft
 * as well, so that both editors show the same figures. `save` first checks permissions and input,
 * then may ask about the cost, and only then writes: the product row first, the units after it.
 * Each part is cleared once it is written, so a failure leaves just the unwritten edits on screen.
 */
import { useState } from 'react';
import { useOpened } from '#features/shared/use-opened.ts';
import { productService } from '#services/catalog/product-service.ts';
import { allocateUniqueSku } from '#services/catalog/products/codes.ts';
import { EditRefusal } from '#services/catalog/products/discount-cap.ts';
import { type ProductDetails, priceHere } from '#services/catalog/products/product-details.ts';
import {
  chargeWith,
  checkDetailsEdit,
  checkPriceEdit,
  type DetailInputs,
  type PriceInputs,
  saveProductEdits,
  storedDetailInputs,
  storedPriceInputs,
} from '#services/catalog/products/product-edits.ts';
import { classifyProductSaveError, USE_NEW_SKU_ACTION_LABEL } from '#services/catalog/products/save-errors.ts';
import { moneyText, type UnitsDraft, unitsDraftProblem } from '#services/catalog/units/units-draft.ts';
import { saveUnitsDraft } from '#services/warehouse/unit-setup.ts';
import { showAlert, showInfo, useAction } from '#ui/index.ts';
import { agreesToCost } from '../cost-doubt.ts';
import { reportSaveFailure } from '../units/unit-alerts.ts';
import { useUnitsEdit } from './use-units-edit.ts';

/**
 * Exported so that other screens can refuse a pricing change in the same words as `save` does.
 */
export const refusePricing = () =>
  showInfo('Read-only access', 'Only store owners and managers can update product pricing.');

const refuseMasters = () =>
  showInfo('Master fields locked', 'Product masters are edited in Control Centre by catalog managers.');

const PRICE_SAVED = 'Product pricing has been updated successfully.';
const DETAILS_SAVED = 'Product details were saved and queued for sync.';
const UNITS_SAVED = 'Unit settings saved successfully.';

/** Only what was typed is held. The rest follows the stored row, so a save never undoes another device's change. */
function useInputs<Inputs extends object>(stored: Inputs) {
  const [typed, setTyped] = useState<Partial<Inputs>>({});
  // A typed key wins over the stored one, even when it holds null. Dirtiness compares the
  // resulting values and not the keystrokes: with "Tea" stored, typing "Teas" and then "Tea" again
  // is no longer dirty. The spread keeps the stored key order, which the JSON comparison relies
  // on.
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
  const edit = useUnitsEdit(product.id);
  // Unit edits are left out of this flag because `useUnitsEdit` keeps an `opened` of its own,
  // which `saveUnits` passes on.
  const opened = useOpened(details, price.dirty || master.dirty);
  const priceCents = price.values.priceCents ?? priceHere(details);
  const { costCents } = price.values;

  /** The base unit's price and cost are typed as the product's. An outlet's own price is no concern of the units. */
  function withBasePrice({ base, ...rest }: UnitsDraft): UnitsDraft {
    // The typed cost replaces the draft's only when it is set and differs from the stored one.
    // With 500 stored, typing 650 puts in the text for 650, while 500 or null leaves
    // `base.buyCost` as it was.
    const buyCost = costCents !== null && costCents !== product.cost_cents ? moneyText(costCents) : base.buyCost;
    const sellPrice = details.outletPriceCents === null ? moneyText(priceCents) : base.sellPrice;
    return { ...rest, base: { ...base, sellPrice, buyCost } };
  }
  const units = edit.draft && {
    draft: withBasePrice(edit.draft),
    // The draft handed out may carry the typed cost, so the edit's own `buyCost` is put back
    // before storing. Otherwise that cost would stay in the units draft after the price inputs
    // were cleared.
    onChange: (next: UnitsDraft, isEdit?: boolean) =>
      edit.change({ ...next, base: { ...next.base, buyCost: edit.draft?.base.buyCost ?? '' } }, isEdit),
  };

  // Only fills the SKU input; the user still has to save. A blank typed name falls back to the
  // stored name.
  async function fillInNewSku(): Promise<void> {
    const scope = { storeId: product.store_id, merchantId: product.merchant_id, excludeProductId: product.id };
    const isTaken = async (sku: string) => (await productService.findProductBySku({ ...scope, sku })) !== null;
    master.set({ sku: await allocateUniqueSku({ name: master.values.name.trim() || product.name, isTaken }) });
  }

  function showFailure(error: unknown) {
    // A refusal is an expected answer with its own words, so it is shown without being logged.
    if (error instanceof EditRefusal) return showInfo(error.title, error.message);
    console.error('[ProductDetailScreen] Failed to save:', error);
    const fallback = master.dirty ? 'Unable to update product details right now.' : 'Unable to update price right now.';
    const { kind, title, message } = classifyProductSaveError(error, fallback);
    // Only an SKU problem offers a replacement. Other errors use the classified message when
    // master fields were edited, and the plain price text when they were not.
    if (kind !== 'sku') return showInfo(title, master.dirty ? message : fallback);
    showAlert(title, message, [
      { text: 'OK', style: 'cancel' },
      { text: USE_NEW_SKU_ACTION_LABEL, onPress: fillInNewSku },
    ]);
  }

  const save = useAction(async () => {
    const newUnits = edit.dirty && units ? units.draft : null;
    const isPriced = price.dirty || newUnits !== null;
    if (isPriced && !may.price) return refusePricing();
    // With nothing edited `isPriced` is false too, so a user without master rights gets this
    // refusal and not the "No Changes" message further down.
    if ((master.dirty || !isPriced) && !may.masters) return refuseMasters();
    try {
      const newPrice = price.dirty ? checkPriceEdit(details, price.values) : null;
      const newDetails = master.dirty ? await checkDetailsEdit(details, master.values) : null;
      const problem = newUnits && unitsDraftProblem(newUnits);
      if (problem) return showInfo(problem.title, problem.message);
      const edits = [newPrice, newDetails].filter((edit) => edit !== null);
      // Without a price edit this is null and the cost question is skipped, even when units are
      // being saved.
      const cost = newPrice && { cost: costCents ?? 0, last: product.cost_cents, price: priceCents };
      if (cost && !(await agreesToCost(cost, details.currency))) return;
      if (edits.length === 0 && !newUnits)
        return showInfo('No Changes', 'Update at least one product detail before saving.');
      if (edits.length > 0) await saveProductEdits(product, edits, opened);
      // Cleared before the units are written, so a units failure doesn't send the product edits a
      // second time. `newUnits` was built earlier and still holds the typed price and cost.
      price.clear();
      master.clear();
      if (newUnits && !(await saveUnits(newUnits))) return;
      const said = [newPrice && PRICE_SAVED, newDetails && DETAILS_SAVED, newUnits && UNITS_SAVED].filter(Boolean);
      // The title names the foremost change and the text lists each one: price and units together
      // give "Price Updated" followed by both sentences.
      showInfo(newPrice ? 'Price Updated' : newDetails ? 'Details Updated' : 'Saved', said.join(' '));
    } catch (error) {
      showFailure(error);
    }
  });

  /** False when it failed, which the user has then been told. The edits stay, to be saved again. */
  async function saveUnits(draft: UnitsDraft): Promise<boolean> {
    try {
      await saveUnitsDraft(product.id, draft, edit.opened);
      edit.clear();
      return true;
    } catch (error) {
      reportSaveFailure('[ProductDetailScreen]', error);
      return false;
    }
  }

  function discard(): void {
    price.clear();
    master.clear();
    edit.clear();
  }

  const dirty = price.dirty || master.dirty || edit.dirty;
  const charge = chargeWith(details, price.values);
  return { price, master, units, isLoading: edit.loading, priceCents, charge, may, save, dirty, discard };
}
