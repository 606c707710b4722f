/*
 * Draws the wizard that creates a product, one step at a time: about, pricing, ways to sell and
 * stock. useCreateProduct holds the form, the current step, the saved product and the actions; the
 * steps write their changes back through `set`, and the frame's buttons call `next`, `goTo` and
 * `leave`. The screen itself works out which outlet's tax applies and whether to name another
 * outlet above the heading. The units editor and the list of saved units need a product id, so
 * they appear only once the product is saved.
 */
import { useIsForAnotherBusiness, useMerchantOutletPicker } from '#features/merchant/use-outlet-picker.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { getCurrencySymbol } from '#lib/money.ts';
import { typingOf } from '#lib/typed-number.ts';
import { pluralUnitLabel } from '#services/catalog/units/unit-labels.ts';
import { stockQtyError } from '#services/inventory/stock-entry.ts';
import { outletCountryQuery, userOutletsQuery } from '#services/merchant/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Choices, NumberField, Stack, useMinWidth, WizardFrame } from '#ui/index.ts';
import { useStoreTaxPreview } from '../form/use-store-tax-preview.ts';
import { MasterUnitsPricingEditor } from '../units/master-units-pricing-editor.tsx';
import { AboutStep } from './about-step.tsx';
import { ProductSimplePricingStep } from './pricing-step.tsx';
import { ProductSummary } from './product-summary.tsx';
import { SavedUnits } from './saved-units.tsx';
import { useCreateProduct } from './use-create-product.ts';
import {
  CREATE_PRODUCT_STAGE_CHIPS,
  CREATE_PRODUCT_WAYS_TO_SELL_CHIPS,
  createProductNextLabel,
  createProductStageTitle,
  FULL_NEXT_LABEL_MIN_WIDTH,
  shouldShowWaysToSellEditor,
} from './wizard-rules.ts';

/**
 * Choices takes its second line of text as `meta`, so the chip's `body` is renamed here, once for
 * all renders.
 */
const WAYS_TO_SELL = CREATE_PRODUCT_WAYS_TO_SELL_CHIPS.map(({ id, label, body }) => ({ id, label, meta: body }));

/**
 * The form keeps this choice as the boolean `addStockNow`; the ids are translated to and from it
 * in the stock step.
 */
const STOCK_CHOICES = [
  { id: 'now', label: 'Add stock now', meta: 'Count what is on the shelf.' },
  { id: 'later', label: 'Add later', meta: 'It cannot be sold until you receive or count it.' },
] as const;

export function CreateProductScreen() {
  const wizard = useCreateProduct();
  // `editor` is the ref of the units editor, which is mounted only on the 'uom' step, for a saved
  // product and a way to sell that needs it. At other times there is no editor behind it.
  const { home, step, form, set, editor, next, product, goTo, leave, isSoldInParts, currency } = wizard;
  const store = useAuthStore((auth) => auth.selectedStore);
  // Having no open outlet counts as away too, because there is then no `store` to take the tax
  // from.
  const isAway = useIsForAnotherBusiness() || !store;
  const { storeId: awayId } = useMerchantOutletPicker();
  const away = useCloudQuery(outletCountryQuery, isAway && awayId ? { storeId: awayId } : null).data;
  // Stays undefined while away until an outlet is picked and its row has loaded. The pricing step
  // then gets no tax preview, rather than one worked out for the wrong outlet.
  const taxedAt = isAway ? away : store;
  const taxPreview = useStoreTaxPreview(taxedAt);
  // On a narrow screen the label is made for width 0. From the minimum width up, undefined is
  // passed, which counts as leaving the argument out.
  const width = useMinWidth(FULL_NEXT_LABEL_MIN_WIDTH) ? undefined : 0;
  // Its stock is kept there, which need not be the open outlet.
  const outlets = useCloudQuery(userOutletsQuery, {}).data;
  // Found only for a saved product whose outlet is not the open one, so the eyebrow stays empty in
  // the usual case.
  const madeAt = outlets?.find(({ id }) => id === product?.store_id && id !== store?.id);

  // The label of the next button depends on there being stock to add: with `addStockNow` on, a
  // quantity of 5 gives true, while 0 or an emptied field (null) gives false. While `next` is busy
  // the inputs of the later steps are locked, so that the form does not change under a running
  // save.
  return (
    <WizardFrame
      eyebrow={madeAt?.name}
      steps={CREATE_PRODUCT_STAGE_CHIPS}
      current={step}
      heading={createProductStageTitle(step)}
      nextLabel={createProductNextLabel(step, form.addStockNow && Boolean(form.openingStock), width)}
      busy={next.busy}
      summary={<ProductSummary form={form} step={step} isSaved={Boolean(product)} currency={currency} />}
      onBack={leave}
      onStep={goTo}
      onNext={next.run}
    >
      {step === 'about' && <AboutStep form={form} set={set} home={home} savedId={product?.id} />}
      {step === 'pricing' && (
        <ProductSimplePricingStep
          productName={form.name}
          productSku={form.sku}
          price={form.price}
          cost={form.cost}
          selectedUnit={form.unit}
          taxPreview={taxedAt ? taxPreview : undefined}
          taxExempt={form.taxExempt}
          currencyCode={currency}
          currencySymbol={getCurrencySymbol(currency)}
          disabled={next.busy}
          onPriceChange={(price) => set({ price })}
          onCostChange={(cost) => set({ cost })}
          onSelectedUnitChange={(unit) => set({ unit })}
        />
      )}
      {step === 'uom' && (
        <Stack gap="group">
          <Choices
            label="Ways to sell"
            options={WAYS_TO_SELL}
            value={form.waysToSell}
            disabled={next.busy}
            onChange={(waysToSell) => set({ waysToSell })}
          />
          {product && shouldShowWaysToSellEditor(form.waysToSell) && (
            <MasterUnitsPricingEditor
              ref={editor}
              mode="edit"
              productId={product.id}
              initialBaseUnitName={form.unit?.name}
              frame={(units) => units}
              onSave={(units) => wizard.saveUnits(product, units)}
              onSaved={wizard.onUnitsSaved}
            />
          )}
        </Stack>
      )}
      {step === 'stock' && (
        <Stack gap="group">
          <Choices
            label="Opening stock"
            options={STOCK_CHOICES}
            value={form.addStockNow ? 'now' : 'later'}
            disabled={next.busy}
            onChange={(choice) => set({ addStockNow: choice === 'now' })}
          />
          {form.addStockNow && (
            <NumberField
              autoFocus
              size="big"
              {...typingOf(isSoldInParts)}
              error={stockQtyError(form.openingStock, isSoldInParts)}
              label="Quantity in stock"
              suffix={pluralUnitLabel(form.unit?.name ?? '')}
              hint={shouldShowWaysToSellEditor(form.waysToSell) && 'Count single items, also those inside packs.'}
              value={form.openingStock}
              readOnly={next.busy}
              onChange={(openingStock) => set({ openingStock })}
            />
          )}
          {product && shouldShowWaysToSellEditor(form.waysToSell) && (
            <SavedUnits
              productId={product.id}
              currency={currency}
              canManage={!next.busy}
              onManage={() => goTo('uom')}
            />
          )}
        </Stack>
      )}
    </WizardFrame>
  );
}
