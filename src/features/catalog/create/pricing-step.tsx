/*
 * Takes the selling price, the optional cost and the base unit of a new product, and shows what
 * follows from them: the margin and the tax inside the price. Price and cost stay text in the
 * parent's form and are parsed again in each render, so half-typed amounts survive. Once the unit
 * catalog has loaded, a default unit is offered if none is selected. People who may not see costs
 * get neither the cost field nor the margin.
 */
import { type ComponentProps, useEffect, useEffectEvent } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatMoney } from '#lib/money.ts';
import {
  parseMoneyAmount,
  parseOptionalCostCents,
  parseRequiredPriceCents,
} from '#services/catalog/units/typed-amounts.ts';
import { type CatalogUnit, loadGlobalUnitCatalog, pickDefaultBaseUnit } from '#services/catalog/units/unit-catalog.ts';
import { computeUnitMargin } from '#services/catalog/units/unit-economics.ts';
import { Card, Grid, MoneyField, moneyAsText, Row, Stack, StatusBadge, Text, useMinWidth } from '#ui/index.ts';
import { TaxBreakdownDisplay } from '../form/tax-breakdown-display.tsx';
import { BaseUnitPicker } from '../units/unit-picker.tsx';
import { CREATE_PRODUCT_PATTERN_SPLIT_MIN } from './wizard-rules.ts';

interface PricingStepProps {
  productName: string;
  productSku?: string;
  price: string;
  cost: string;
  selectedUnit: CatalogUnit | null;
  /**
   * Only what depends on the outlet; the price, the currency and the exemption are added where the
   * breakdown is drawn.
   */
  taxPreview?: Pick<ComponentProps<typeof TaxBreakdownDisplay>, 'taxRate' | 'taxEnabled' | 'components'>;
  taxExempt?: boolean;
  currencyCode: string;
  currencySymbol: string;
  disabled?: boolean;
  onPriceChange(text: string): void;
  onCostChange(text: string): void;
  onSelectedUnitChange(unit: CatalogUnit): void;
}

function MarginBadge({ price, cost, selectedUnit, currencySymbol }: PricingStepProps) {
  // Both amounts must be in whole currency units, but the cost is parsed to cents: 12.50 becomes
  // 1250 and is divided back to 12.5. A cost that gives no cents counts as 0, so without a cost
  // the whole price is profit.
  const margin = computeUnitMargin(parseMoneyAmount(price), (parseOptionalCostCents(cost).cents ?? 0) / 100);
  if (!margin) return <StatusBadge label="Margin not set" />;
  // A price of 18 and a cost of 12 for a Tin give a profit of 6 "/ tin". Without a unit the word
  // is 'unit'.
  const profit = `${currencySymbol}${formatMoney(margin.profit)} / ${selectedUnit?.name.toLowerCase() ?? 'unit'}`;
  return (
    <StatusBadge
      tone={margin.profit < 0 ? 'danger' : 'success'}
      label={`Margin ${margin.marginPct.toFixed(2)}% · ${profit}`}
    />
  );
}

export function ProductSimplePricingStep(props: PricingStepProps) {
  const { productName, productSku, selectedUnit, taxPreview, taxExempt, disabled, onSelectedUnitChange } = props;
  const { currencyCode, currencySymbol } = props;
  const catalog = useLocalQuery((db) => loadGlobalUnitCatalog(undefined, db), [], { once: true });
  // The `??` calls the parent only when no unit is selected, so coming back to this step keeps the
  // earlier choice. As an effect event it sees the current unit and name, though neither sets the
  // effect off.
  const offerDefault = useEffectEvent(
    (units: CatalogUnit[]) => selectedUnit ?? onSelectedUnitChange(pickDefaultBaseUnit(units, productName)),
  );
  // Runs when the catalog arrives, not while the user types or picks, so the default is not
  // offered again on each change.
  useEffect(() => {
    if (catalog.data) offerDefault(catalog.data);
  }, [catalog.data]);

  // One kind of box at any width, or a turn of the phone would start the fields anew.
  const pairMin = useMinWidth(CREATE_PRODUCT_PATTERN_SPLIT_MIN) ? 150 : CREATE_PRODUCT_PATTERN_SPLIT_MIN;
  // Governs the hint, the cost field and the margin badge together; showing any one of them would
  // give the cost away.
  const seesCost = useSeesCost();
  // Null while the text is not a usable price; the breakdown then gives way to the hint about
  // typing the price with its tax.
  const priceCents = parseRequiredPriceCents(props.price);
  // Shared by both fields so that they look and behave alike. The currency symbol stands in the
  // visible label, hence no prefix, and the accessible name leaves it out.
  const moneyField = (name: string, value: string, onChange: (text: string) => void) =>
    ({
      label: `${name} (${currencySymbol})`,
      'aria-label': name,
      prefix: undefined,
      size: 'big',
      // A disabled field could not take the focus, which the step begins with while the last one is still being checked.
      readOnly: disabled,
      ...moneyAsText(value, onChange),
    }) as const;

  return (
    <Stack>
      <Text as="p" tone="muted">
        What a customer pays for one unit. {seesCost && 'Cost is optional.'}
      </Text>
      <Card>
        <Stack gap="lg">
          <Row justify="space-between" wrap>
            <Text as="h3" weight="bold">
              {productName.trim() || 'New product'}
            </Text>
            {productSku?.trim() && <StatusBadge label={`SKU ${productSku.trim()}`} />}
          </Row>
          <BaseUnitPicker
            value={selectedUnit}
            catalog={catalog.data ?? []}
            loading={catalog.loading}
            disabled={disabled}
            onChange={onSelectedUnitChange}
          />
          <Grid min={pairMin}>
            <MoneyField required autoFocus {...moneyField('Selling price', props.price, props.onPriceChange)} />
            {seesCost && <MoneyField {...moneyField('Cost price', props.cost, props.onCostChange)} />}
          </Grid>
          {seesCost && (
            <Row>
              <MarginBadge {...props} currencySymbol={currencySymbol} />
            </Row>
          )}
          {taxPreview && priceCents !== null ? (
            <TaxBreakdownDisplay
              {...taxPreview}
              displayPriceCents={priceCents}
              taxExempt={taxExempt}
              currencyCode={currencyCode}
            />
          ) : (
            <Text as="p" variant="sm" tone="muted">
              Type the price with its tax in it.
            </Text>
          )}
        </Stack>
      </Card>
      <Text as="p" variant="sm" tone="muted">
        Cartons and boxes are optional. You can add them later from the product page.
      </Text>
    </Stack>
  );
}
