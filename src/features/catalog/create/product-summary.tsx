/*
 * Shows the product as typed so far beside the wizard's steps, together with a line on whether it
 * is saved. Most values pass through a preview function from the wizard rules, which decides the
 * wording for a form that is still incomplete. Nothing is kept or changed here, so the summary
 * follows the form at each render.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { formatCurrency } from '#lib/money.ts';
import { parseRequiredPriceCents } from '#services/catalog/units/typed-amounts.ts';
import { KeyValueList, ProductImage, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import type { ProductForm } from './product-form.ts';
import {
  createProductBarcodePreview,
  createProductCategoryPreview,
  createProductCostPreview,
  createProductOpeningStockPreview,
  createProductPersistHint,
  createProductPricePreview,
  createProductSkuPreview,
  createProductWaysToSellPreview,
  type WizardStep,
} from './wizard-rules.ts';

interface SummaryProps {
  form: ProductForm;
  step: WizardStep;
  isSaved: boolean;
  currency: string;
}

export function ProductSummary({ form, step, isSaved, currency }: SummaryProps) {
  // The cost row is left out altogether for those who may not see costs.
  const seesCost = useSeesCost();
  // A preview can be a typed amount or some other wording. What parses as a price is formatted, so
  // '18' becomes 1800 cents in the given currency; the rest is shown as it stands.
  const amount = (preview: string) => {
    const cents = parseRequiredPriceCents(preview);
    return cents === null ? preview : formatCurrency(cents, currency);
  };
  // The same hint serves both states: a green badge once the product is saved, muted text before
  // that.
  const hint = createProductPersistHint(step, isSaved);
  return (
    <Stack>
      <Row gap="md">
        <ProductImage imageUrl={form.photo?.uri} style={{ width: 64, height: 64, flex: 'none' }} borderRadius={12} />
        <Text variant="lg" weight="bold" lines={3} tone={form.name.trim() ? undefined : 'muted'}>
          {form.name.trim() || 'New product'}
        </Text>
      </Row>
      <KeyValueList
        items={[
          { label: 'SKU', value: createProductSkuPreview(form.sku) },
          { label: 'Barcode', value: createProductBarcodePreview(form.barcode) },
          { label: 'Price', value: amount(createProductPricePreview(form.price)) },
          seesCost && { label: 'Cost', value: amount(createProductCostPreview(form.cost)) },
          { label: 'Category', value: createProductCategoryPreview(form.categoryLabel) },
          { label: 'Ways to sell', value: createProductWaysToSellPreview(form.waysToSell) },
          { label: 'Opening stock', value: createProductOpeningStockPreview(form.addStockNow, form.openingStock ?? 0) },
        ]}
      />
      <Row>
        {isSaved ? (
          <StatusBadge tone="success" icon="checkmark" label={hint} />
        ) : (
          <Text variant="sm" tone="muted">
            {hint}
          </Text>
        )}
      </Row>
    </Stack>
  );
}
