/*
 * Holds the state of a four-step wizard and decides what Next does on each step: About checks,
 * Pricing checks and saves, Ways to sell settles the packs, and Opening stock records a movement
 * and leaves. The form and the step are React state, while `progress` is one object that the save
 * changes in place. Both are noted for a reload as they change, and forgotten on finishing or
 * leaving. Errors thrown by a step end in `reportFailure`, and the step then stays where it is.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { Row } from '#db/schema/index.ts';
import { usePermission } from '#features/auth/use-permission.ts';
import { usePackagingStacks } from '#features/inventory/use-packaging-stacks.ts';
import {
  useBusinessCurrency,
  useIsForAnotherBusiness,
  useMerchantOutletPicker,
} from '#features/merchant/use-outlet-picker.ts';
import { useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useUSBBarcodeScanner } from '#features/till/shortcuts/use-barcode-scanner.ts';
import { looksLikeBarcode } from '#lib/barcode.ts';
import { acknowledge } from '#platform/alerts.ts';
import { CATALOG_MASTER_WRITE_CHECKS, shouldOfferCatalogWriteCta } from '#services/auth/permissions/roles.ts';
import { categoryOnboardingService } from '#services/catalog/category-onboarding.ts';
import { resolveCode } from '#services/catalog/products/code-lookups.ts';
import {
  type CodeKind,
  classifyProductSaveError,
  USE_NEW_SKU_ACTION_LABEL,
} from '#services/catalog/products/save-errors.ts';
import { parseOptionalCostCents, parseRequiredPriceCents } from '#services/catalog/units/typed-amounts.ts';
import { isMeasure } from '#services/catalog/units/unit-catalog.ts';
import type { Problem, UomConfiguratorPayload } from '#services/catalog/units/unit-payload.ts';
import type { PackDraft } from '#services/catalog/units/units-draft.ts';
import { OPENING_STOCK, recordInventoryAdjustment } from '#services/inventory/movements.ts';
import { stockQtyError } from '#services/inventory/stock-entry.ts';
import { finishOwnerWizardProductsAndAdvance, ownerWizardHref } from '#services/outlets/setup/wizard-steps.ts';
import { assertCanAddPersonalProduct } from '#services/outlets/verification/identity.ts';
import { persistUomConfiguratorPayload, readUnitSetup } from '#services/warehouse/unit-setup.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { confirm, confirmLeave, showAlert, showInfo, showSuccessToast, useAction, useConfirmLeave } from '#ui/index.ts';
import { catalogProductsHref } from '../catalog-links.ts';
import { agreesToCost, agreesToUnitCost } from '../cost-doubt.ts';
import type { UnitsEditorHandle } from '../units/master-units-pricing-editor.tsx';
import { EMPTY_PRODUCT_FORM, type ProductHome, type SetProductForm } from './product-form.ts';
import { newSaveProgress, SAVE_FAILED, SaveRefused, saveProduct } from './save-product.ts';
import { forgetUnfinished, noteUnfinished, readUnfinished } from './unfinished-product.ts';
import {
  nextCreateWizardStep,
  productPersistsOnStep,
  shouldShowWaysToSellEditor,
  validateAboutProductFields,
  validatePricingFields,
  type WizardStep,
  waysToSellRequiresChoice,
} from './wizard-rules.ts';

const TAG = '[CreateProductWizard]';
/** A second product would split the stock of the same goods. */
const USE_THE_OTHER = 'If it is the same product, use that one. Catalog listings adds it to an outlet.';

const STOCK_NOT_SAVED = 'The product is saved, but not the stock that you typed. Leave without it?';

/** The wizard's answers, its step, and what Next does on each. */
export function useCreateProduct() {
  const params = useRouteParams();
  const open = useAuthStore((auth) => auth.selectedStore);
  // The Control Centre may be at another business, whose shelves and codes are not this outlet's.
  const isAway = useIsForAnotherBusiness();
  // Null at another business, so the local store lends neither its id nor its merchant to `home`.
  const store = isAway ? null : open;
  const { storeId: ofBusiness } = useMerchantOutletPicker();
  // Permissions are then asked for at the outlet picked for that business, and not at the open
  // one.
  const access = usePermission(isAway ? ofBusiness : null);
  const home: ProductHome = {
    isMaster: params.mode === 'master',
    storeId: store?.id ?? null,
    originStoreId: params.storeId,
    merchantId: params.merchantId || (store?.merchant_id ?? null),
  };
  // Read once, on the first render, before the effect below can write a new note. A note of
  // another store or user comes back as undefined.
  const [unfinished] = useState(() => readUnfinished(home.storeId));
  const [step, setStep] = useState<WizardStep>(unfinished?.step ?? 'about');
  // Later spreads win: what was typed before the reload beats the route's catalog and barcode, and
  // these beat the empty form.
  const [form, setForm] = useState({
    ...EMPTY_PRODUCT_FORM,
    catalogId: params.catalogId ?? '',
    barcode: params.barcode ?? '',
    ...unfinished?.form,
  });
  // Merges into the newest state, so a late answer, such as resolved codes, changes its own fields
  // and leaves the rest of the typing alone.
  const set: SetProductForm = useCallback((changes) => setForm((now) => ({ ...now, ...changes })), []);
  // The same object in every render. Writing to it causes no render by itself; the `set` and
  // `setStep` calls around a save do that.
  const [progress] = useState(() => unfinished?.progress ?? newSaveProgress());
  const editor = useRef<UnitsEditorHandle>(null);
  const currency = useBusinessCurrency();
  useUSBBarcodeScanner({
    enabled: step === 'about' || step === 'pricing',
    isMisplaced: looksLikeBarcode,
    // The conflict belonged to the barcode before. Left in place, it would make the About rules
    // refuse the new one as well.
    onScan: (barcode) => set({ barcode, barcodeConflictName: null }),
  });
  // A ref, because it must be seen at once by a second press and by the effect below, without
  // waiting for a render.
  const isFinished = useRef(false);
  const stack = usePackagingStacks([progress.product?.id]).getStack(progress.product?.id ?? '');
  // The base unit is the row with factor 1. Until one is stored, the name of the chosen unit
  // decides whether fractions are allowed.
  const savedBase = stack.find((row) => row.conversion_factor === 1);
  const isSoldInParts = savedBase ? Boolean(savedBase.is_fractional) : isMeasure(form.unit?.name ?? '');

  const origin =
    params.fromWizard === '1'
      ? ownerWizardHref('products')
      : params.from === 'warehouse'
        ? '/(tabs)/warehouse/inventory'
        : '/(tabs)/products';
  const goBack = useSafeBackHandler(home.isMaster ? catalogProductsHref(form.catalogId) : origin);
  // The last step has no next one, and `?? step` then keeps it.
  const advance = () => setStep(nextCreateWizardStep(step) ?? step);

  // An untouched form isn't worth a note. A saved product is, even if its name has been cleared
  // since.
  const isBegun = progress.product !== undefined || form.name.trim() !== '';
  const { storeId } = home;
  useEffect(() => {
    // Without the test of `isFinished`, a change that comes after `finish` would write the note
    // again, and a later visit would open the finished product.
    if (isBegun && !isFinished.current) noteUnfinished({ storeId, step, form, progress });
  }, [isBegun, storeId, step, form, progress]);
  // Whoever leaves is done with it.
  useEffect(() => forgetUnfinished, []);

  async function finish() {
    // Leaving takes a moment, in which one more press would add the stock again.
    isFinished.current = true;
    forgetUnfinished();
    showSuccessToast(`${form.name.trim()} added`);
    if (params.fromWizard === '1') await finishOwnerWizardProductsAndAdvance(home.storeId);
    else goBack();
  }

  // Clears the conflict along with the old SKU, so that the next press passes the About rules.
  async function takeNewSku() {
    set({ sku: await resolveCode('sku', null, { ...home, name: form.name }), skuConflictName: null });
  }

  // A clash of codes offers a way back to About, where the code is typed. For a SKU a new one can
  // also be drawn at once; a barcode has no such choice.
  function report({ title, message, kind }: Problem & { kind?: CodeKind | null }) {
    if (!kind) return showInfo(title, message);
    const change = { text: kind === 'sku' ? 'Change SKU' : 'Change barcode', onPress: () => setStep('about') };
    showAlert(
      title,
      message,
      kind === 'sku' ? [{ text: USE_NEW_SKU_ACTION_LABEL, onPress: takeNewSku }, change] : [change],
    );
  }

  function reportFailure(error: unknown) {
    if (error instanceof SaveRefused) return report(error);
    const failure = classifyProductSaveError(error, SAVE_FAILED);
    // The kind makes the name of the field: `sku` sets `skuConflictName`. An unknown owner gives
    // an empty text and not null, because null means that there is no conflict.
    if (failure.kind) set({ [`${failure.kind}ConflictName`]: failure.existingName ?? '' });
    else console.error(`${TAG} Save error:`, error);
    // The hint to use the other product is added only where that product can be named.
    const isKnown = failure.kind === 'barcode' && failure.existingName;
    report(isKnown ? { ...failure, message: `${failure.message}\n\n${USE_THE_OTHER}` } : failure);
  }

  /** The limit is the account's, so it binds an owner and not the staff of somebody else's shop. */
  async function checkProductLimit(): Promise<Problem | null> {
    // A product that is already saved isn't counted again, so going back to About can't be stopped
    // by the limit.
    if (!store || progress.product || access.role !== 'owner') return null;
    const verdict = await assertCanAddPersonalProduct(
      (await categoryOnboardingService.getProductCounts(store.id)).total,
    );
    return verdict.ok ? null : { title: 'Photo ID needed', message: verdict.message };
  }

  async function confirmDetails() {
    const { unit } = form;
    const saves = productPersistsOnStep(step);
    // The first problem wins. The limit is looked up only on About and once its fields are in
    // order. Pricing checks the About fields again, since a save may have found a conflict in the
    // meantime.
    const problem =
      validateAboutProductFields(form) ??
      (saves ? validatePricingFields({ ...form, baseUnitName: unit?.name ?? '' }) : await checkProductLimit());
    if (problem) return report(problem);
    if (saves && unit) {
      // A blank cost counts as 0 in this question, while the save itself keeps what the parser
      // gives.
      const cost = parseOptionalCostCents(form.cost).cents ?? 0;
      const news = { cost, last: null, price: parseRequiredPriceCents(form.price) };
      // Whoever comes back to this step has been asked.
      if (cost !== progress.product?.cost_cents && !(await agreesToCost(news, currency))) return;
      const mayWriteCatalog = shouldOfferCatalogWriteCta(
        false,
        access.canAny(CATALOG_MASTER_WRITE_CHECKS),
        false,
        access.role,
      );
      // A throw from here skips `advance` and goes to the catch in `next`. `progress` keeps what
      // was achieved, so another press goes on from there.
      await saveProduct({ ...form, unit }, { ...home, mayWriteCatalog, progress, set });
    }
    advance();
  }

  // Three ways out: no choice yet stops here, several sizes hands over to the editor, and one size
  // takes away any stored packs after asking.
  async function confirmWaysToSell(productId: string) {
    if (waysToSellRequiresChoice(form.waysToSell))
      return showInfo('Ways to sell', 'Choose whether it is sold in one size or in several.');
    // The editor moves on through `onUnitsSaved`.
    if (shouldShowWaysToSellEditor(form.waysToSell)) return editor.current?.save();
    // Read from storage and not from the form, because the packs may come from an earlier visit to
    // this step.
    const { payload } = await readUnitSetup(productId);
    if (payload.sellingUnits.length > 0) {
      const answers = { confirmText: 'Remove packs', destructive: true };
      if (!(await confirm('Sell in one size?', 'The packs that you saved will be removed.', answers))) return;
      // The purchase unit goes too, as it could name one of the packs being removed.
      await persistUomConfiguratorPayload(productId, { ...payload, sellingUnits: [], purchaseUnit: null });
    }
    advance();
  }

  async function confirmOpeningStock(productId: string, storeId: string) {
    // With the switch off, a typed number is ignored and counts as 0. With it on, null is refused
    // below like a negative number.
    const delta = form.addStockNow ? form.openingStock : 0;
    if (delta === null || delta < 0)
      return showInfo('Invalid Quantity', 'Please enter a valid stock level (0 or greater).');
    // The same quantity can pass or fail by unit: the check is told whether the base unit is sold
    // in parts.
    const refusal = stockQtyError(delta, isSoldInParts);
    if (refusal) return showInfo('Invalid Quantity', refusal);
    try {
      // A stock of 0 writes no movement and goes straight to `finish`.
      if (delta > 0)
        await recordInventoryAdjustment({
          storeId,
          productId,
          delta,
          ...OPENING_STOCK,
          adjustedBy: useAuthStore.getState().user?.id ?? null,
        });
    } catch (error) {
      console.error(`${TAG} Failed to update stock:`, error);
      // Waits until the message has been read, since `finish` then leaves the page. The product
      // itself is already saved.
      await acknowledge('Error', 'Stock adjustment failed. Product was created.');
    }
    await finish();
  }

  const next = useAction(async () => {
    const { product } = progress;
    // A press that comes while the page is being left does nothing. Otherwise the opening stock
    // would be added twice.
    if (isFinished.current) return;
    try {
      if (step === 'about' || step === 'pricing') await confirmDetails();
      else if (product)
        await (step === 'uom'
          ? confirmWaysToSell(product.id)
          : confirmOpeningStock(product.id, product.store_id ?? ''));
    } catch (error) {
      reportFailure(error);
    }
  });

  // Once the product is saved, only the editor of its units and the stock can hold more.
  const lacksStock = Boolean(progress.product && form.addStockNow && form.openingStock);
  // Asks before leaving while a named product is unsaved, or typed stock is not yet recorded. It
  // is off while Next runs, because `finish` itself leaves the page.
  useConfirmLeave((lacksStock || (form.name.trim() !== '' && !progress.product)) && !next.busy, {
    message: lacksStock ? STOCK_NOT_SAVED : undefined,
    isMissed: () => !isFinished.current,
  });
  // With no editor on the page there is nothing unsaved to ask about.
  const unlessEditsAreKept = (go: () => void) => confirmLeave(editor.current?.hasUnsavedChanges ?? false, go);
  return {
    home,
    step,
    form,
    set,
    editor,
    next,
    product: progress.product,
    goTo: (to: WizardStep) => unlessEditsAreKept(() => setStep(to)),
    leave: goBack,
    isSoldInParts,
    currency,
    /** False where the cost was typed by mistake. */
    async saveUnits(product: Row<'products'>, units: UomConfiguratorPayload): Promise<boolean> {
      // The question comes before the write, so a "no" leaves the stored units as they were.
      const agrees = await agreesToUnitCost(units, product.cost_cents, currency);
      if (agrees) await persistUomConfiguratorPayload(product.id, units);
      return agrees;
    },
    /** The editor may have changed the base unit and its price, which Pricing would put back. */
    onUnitsSaved({ id, name, sellPrice, buyCost }: PackDraft) {
      set({ unit: { id, name, abbr: '' }, price: sellPrice, cost: buyCost });
      advance();
    },
  };
}
