/*
 * Builds the price, discount and tax cards of a product page, and the notes that say where a price
 * holds. The cards read the loaded details for what is stored and the shared editor for what is
 * typed but not yet saved; their fields write into that editor, and no card calls the save.
 * Amounts are in cents. What is charged comes from `chargeHere`, `priceHere`, `offerAt` or the
 * editor, so the markup only compares and formats it.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { formatAmount, formatCurrency } from '#lib/money.ts';
import { quantityText, unitNameFor } from '#lib/quantity.ts';
import { unitName } from '#lib/trade/goods/unit-name.ts';
import { offerAt } from '#lib/trade/money/product-prices.ts';
import {
  chargeHere,
  isPricedHere,
  type ProductDetails,
  type ProductUnit,
  priceHere,
} from '#services/catalog/products/product-details.ts';
import { typedCents } from '#services/catalog/units/typed-amounts.ts';
import { loadGlobalUnitCatalog } from '#services/catalog/units/unit-catalog.ts';
import { computeUnitMargin } from '#services/catalog/units/unit-economics.ts';
import type { PackDraft } from '#services/catalog/units/units-draft.ts';
import { DateRangeField, Grid, Money, MoneyField, NumberField, Stack, StatusBadge, Switch, Text } from '#ui/index.ts';
import { TaxBreakdownDisplay } from '../form/tax-breakdown-display.tsx';
import { useStoreTaxPreview } from '../form/use-store-tax-preview.ts';
import { ProductWorkspaceCard, SettingsRow, WorkspaceFooterButton } from '../form/workspace-card.tsx';
import { PackSection, unitCard } from '../units/pack-section.tsx';
import { IdleTiers, UnitSettings } from '../units/unit-settings.tsx';
import styles from './product-detail.module.css';
import { type ProductEditor, refusePricing } from './use-product-editor.ts';

interface CardProps {
  details: ProductDetails;
  currency: string;
}

/**
 * The discount and tax cards cannot do without an editor. `PriceAndUnitsCard` takes it as optional
 * instead, and so also serves pages that only show prices.
 */
type EditorProps = CardProps & { editor: ProductEditor };

/**
 * The unit named by the product wins, and one with a factor of 1 stands in when that is not among
 * the units. Both can miss, so the result may be undefined. It is an element of `units` itself,
 * which is why the callers can tell the base from the packs with `===`.
 */
const baseUnitOf = ({ product, units }: ProductDetails) =>
  units.find(({ uom_id }) => uom_id === product.base_uom_id) ?? units.find((unit) => unit.conversion_factor === 1);

function UnitTitle({ unit, details }: { unit?: ProductUnit; details: ProductDetails }) {
  const base = baseUnitOf(details);
  // A missing unit counts as holding one piece. A unit with a factor of 12 reads "12 ×" and the
  // base unit's name in the form for 12. When the product has no base and no unit is passed, both
  // are undefined and therefore equal, so the line still says "Base unit".
  const holds = unit?.conversion_factor ?? 1;
  return (
    <span className={styles.unit}>
      <Text variant="lg" weight="semiBold" tone="strong">
        {unitName(unit)}
      </Text>
      <Text variant="sm" tone="muted">
        {unit === base ? 'Base unit' : `${quantityText(holds)} × ${unitNameFor(holds, unitName(base))}`}
      </Text>
    </span>
  );
}

/**
 * Speaks up only for a unit that may be sold but is not at this till. A missing unit, or one with
 * selling switched off, gets no note.
 */
const NotAtTill = ({ unit }: { unit?: ProductUnit }) =>
  unit?.allow_selling &&
  !unit.at_till && (
    <Text as="p" variant="sm" tone="warning">
      Not sold at this outlet's till
    </Text>
  );

/** What this outlet's till makes of a pack's price. */
function PackCharge({ unit, details, currency }: CardProps & { unit?: ProductUnit }) {
  // Ends here for a pack that this till does not sell: a price would mean nothing, so at most the
  // note about the till is shown.
  if (!unit?.allow_selling || !unit.at_till) return <NotAtTill unit={unit} />;
  const { unitPriceCents, listPriceCents } = chargeHere(details, unit);
  // Silent only when the charge equals the list price and `isPricedHere` is false. A pack priced
  // here is named even if nothing is taken off, because its field shows the catalog's price and
  // not this one.
  if (unitPriceCents === listPriceCents && !isPricedHere(details, unit)) return null;
  return (
    <Text as="p" variant="sm" tone="warning">
      This outlet sells it at {formatCurrency(unitPriceCents, currency)}
    </Text>
  );
}

/** Under a pack, whose fields hold what the catalog says, also where the piece's price above is the outlet's. */
export function PackHere({ pack, ...props }: CardProps & { pack: PackDraft }) {
  // Matched by id against the stored units. A pack that exists only in the draft finds none, and
  // `unit` stays undefined.
  const unit = props.details.units.find(({ uom_id }) => uom_id === pack.id);
  const typed = typedCents(pack.sellPrice);
  // Text that gives no amount is null and never counts as a new price. For a pack without a stored
  // unit a typed 500 is compared with undefined, so it does count. A new price turns the note
  // below into a warning; without one the note appears, muted, only where the outlet has its own
  // price for the piece.
  const isNewPrice = typed !== null && typed !== unit?.sell_price_cents;
  return (
    <>
      {(isNewPrice || props.details.outletPriceCents !== null) && (
        <Text as="p" variant="sm" tone={isNewPrice ? 'warning' : 'muted'}>
          The price of a {pack.name || 'pack'} holds at every outlet that has none of its own.
        </Text>
      )}
      <PackCharge {...props} unit={unit} />
    </>
  );
}

/** What a customer here is told. */
function UnitRow({ unit, details, currency }: CardProps & { unit?: ProductUnit }) {
  // Also asked when there is no unit at all. "Not sold" needs `allow_selling` to be exactly false,
  // so a product without a matching base unit still shows its price.
  const { unitPriceCents, listPriceCents } = chargeHere(details, unit);
  return (
    <SettingsRow label={<UnitTitle unit={unit} details={details} />}>
      {unit?.allow_selling === false ? (
        <Text tone="muted">Not sold</Text>
      ) : (
        <Money variant="lg" weight="bold" cents={unitPriceCents} currency={currency} />
      )}
      {unitPriceCents < listPriceCents && (
        <Text as="p" variant="sm" tone="muted">
          On offer, from {formatCurrency(listPriceCents, currency)}
        </Text>
      )}
      <NotAtTill unit={unit} />
    </SettingsRow>
  );
}

/** Somebody who may only read is told why when they press a field. */
const lockOf = ({ may, save }: ProductEditor) =>
  ({ labelAt: 'inside', readOnly: !may.price || save.busy, onClick: may.price ? undefined : refusePricing }) as const;

/** Whose price is typed here, before it is saved. */
function PriceHolds({ details, currency, editor }: EditorProps) {
  const { product, outletPriceCents } = details;
  // Compared with null, since an outlet price of 0 is still a price of its own. The flag also
  // keeps the two price notes apart: an outlet with its own price is never told that the new one
  // holds elsewhere.
  const isOwn = outletPriceCents !== null;
  // A cost that is untouched or emptied falls back to the stored one and so equals it. Only a
  // different number that was really typed brings up the note.
  const isNewCost = (editor.price.values.costCents ?? product.cost_cents) !== product.cost_cents;
  return (
    <>
      {isOwn && (
        <Text as="p" variant="sm" tone="warning">
          This outlet's own price. The catalog price is {formatCurrency(product.price_cents, currency)}.
        </Text>
      )}
      {!isOwn && editor.priceCents !== product.price_cents && (
        <Text as="p" variant="sm" tone="warning" role="status">
          The new price holds at every outlet that has none of its own.
        </Text>
      )}
      {isNewCost && (
        <Text as="p" variant="sm" tone="warning" role="status">
          The new cost holds at every outlet.
        </Text>
      )}
    </>
  );
}

/**
 * Both money fields take the same lock, which makes them read-only without the right to set prices
 * and also during a save. Only the missing right adds a click handler that explains it. The
 * placeholders show the stored cost and `priceHere`, so an emptied field still tells what applies.
 */
function BasePrice({ details, currency, editor }: EditorProps) {
  const { product } = details;
  // Governs the margin as well as the cost field, because anyone who knows the price and the
  // margin can work out the cost.
  const seesCost = useSeesCost();
  const base = baseUnitOf(details);
  const cost = editor.price.values.costCents ?? product.cost_cents;
  // Follows the typing, since both the price and the cost may be unsaved. When there is no margin
  // to compute a dash stands in its place, and a loss is shown in the danger tone.
  const margin = computeUnitMargin(editor.priceCents, cost);
  return (
    <>
      <div className={styles.base}>
        <UnitTitle unit={base} details={details} />
        {seesCost && (
          <MoneyField
            label="Cost"
            currency={currency}
            className={styles.cost}
            placeholder={formatAmount(product.cost_cents)}
            {...lockOf(editor)}
            {...editor.price.field('costCents')}
          />
        )}
        <MoneyField
          label="Sell price"
          currency={currency}
          className={styles.sell}
          placeholder={formatAmount(priceHere(details))}
          {...lockOf(editor)}
          {...editor.price.field('priceCents')}
        />
        {seesCost && (
          <span className={styles.margin}>
            <Text weight="semiBold" numeric tone={margin && margin.profit < 0 ? 'danger' : undefined}>
              {margin ? `${Math.round(margin.marginPct)}%` : '—'}
            </Text>
            <Text variant="sm" tone="muted">
              margin
            </Text>
          </span>
        )}
      </div>
      <PriceHolds details={details} currency={currency} editor={editor} />
    </>
  );
}

/** Without an `editor`, or the right to set prices, the packs are only shown. */
export function PriceAndUnitsCard({ details, currency, editor }: CardProps & { editor?: ProductEditor }) {
  const base = baseUnitOf(details);
  // This one value chooses between editable settings with the pack section and plain rows. An
  // editor without the right to set prices leaves it undefined: the packs become rows, while the
  // base price keeps its fields, locked.
  const units = editor?.may.price ? editor.units : undefined;
  const { merchantId } = useRouteParams();
  // Hands on the `merchantId` this page was opened with, not the one in the details, so the units
  // page starts from the same route parameter.
  const openUnits = () =>
    router.push({ pathname: '/product/[id]/units', params: { id: details.product.id, merchantId } });
  const footer = editor?.may.price && (
    <WorkspaceFooterButton icon="layers-outline" label="All unit settings" onPress={openUnits} />
  );
  // The unit settings and the packs get no lock from here as the price fields do. `inert` takes
  // its place and keeps focus and clicks out of them while a save runs.
  return (
    <>
      <ProductWorkspaceCard title="Price & units" defaultExpanded footer={footer}>
        {editor ? (
          <BasePrice details={details} currency={currency} editor={editor} />
        ) : (
          <UnitRow unit={base} details={details} currency={currency} />
        )}
        {units ? (
          <Stack className={styles.settings} inert={editor?.save.busy}>
            <UnitSettings {...unitCard(units.draft.base, units)} />
          </Stack>
        ) : (
          details.units.map(
            (unit) => unit !== base && <UnitRow key={unit.uom_id} unit={unit} details={details} currency={currency} />,
          )
        )}
      </ProductWorkspaceCard>
      {units && (
        <div inert={editor?.save.busy}>
          <PackSection
            {...units}
            loadCatalog={loadGlobalUnitCatalog}
            noteOn={(pack) => <PackHere pack={pack} details={details} currency={currency} />}
          />
        </div>
      )}
    </>
  );
}

/** A product's offer is on one piece. */
function PacksOffOffer({ details, currency }: CardProps) {
  const base = baseUnitOf(details);
  // The base is left out because the discount is meant for it, and packs this till does not sell
  // are left out because their price would tell nobody anything.
  const packs = details.units.filter((unit) => unit !== base && unit.allow_selling && unit.at_till);
  const prices = packs.map(
    (unit) => `${unitName(unit)} ${formatCurrency(chargeHere(details, unit).unitPriceCents, currency)}`,
  );
  // Without such a pack the whole sentence goes, as it would end in an empty list.
  return (
    packs.length > 0 && (
      <Text as="p" variant="sm" tone="warning">
        The discount is on a single {unitName(base).toLowerCase()}. Packs keep their price: {prices.join(', ')}.
      </Text>
    )
  );
}

export function DiscountCard({ details, currency, editor }: EditorProps) {
  // The cap belongs to this outlet. If a typed price of 700 comes out as 800 because of it, the
  // last note on the card names the 800. With only a percentage typed that note compares `offered`
  // with itself and stays away.
  const { product, discountCap } = details;
  const { values, set } = editor.price;
  // 12.9 counts as 12, and both 0.5 and an empty field count as 0, although the field keeps two
  // decimals.
  const percent = Math.trunc(values.discountPercentage ?? 0);
  const offer = { discount_price_cents: values.discountPriceCents, discount_percentage: percent };
  // From 100 percent on `offerAt` is not asked and the full price stands, so no offer appears for
  // such a figure.
  const charged = percent < 100 ? offerAt(editor.priceCents, offer, discountCap) : editor.priceCents;
  // Set only when the discount really lowers the price: from 1000, a charge of 900 gives 900, but
  // a charge of 1000 gives null. The notes about packs and idle tiers depend on it.
  const offered = charged < editor.priceCents ? charged : null;
  // Taken from the draft, so volume tiers that are changed but not saved are already weighed
  // against the offer. Undefined when the editor has no units.
  const base = editor.units?.draft.base;
  // Typing one figure empties the other, which would otherwise still decide the price.
  return (
    <ProductWorkspaceCard
      title="In-store discount"
      defaultExpanded={Boolean(product.discount_price_cents)}
      headerRight={offered ? <StatusBadge tone="primary" label={formatCurrency(offered, currency)} /> : null}
    >
      <Stack>
        <Grid min={150}>
          <MoneyField
            label="Discount price"
            currency={currency}
            placeholder={formatAmount(percent ? offered : null)}
            {...lockOf(editor)}
            value={values.discountPriceCents}
            onChange={(discountPriceCents) => set({ discountPriceCents, discountPercentage: null })}
          />
          <NumberField
            label="Percent off"
            suffix="%"
            // Only the whole part counts.
            decimals={2}
            {...lockOf(editor)}
            value={values.discountPercentage}
            onChange={(discountPercentage) => set({ discountPercentage, discountPriceCents: null })}
          />
        </Grid>
        <DateRangeField
          fromLabel="First day"
          toLabel="Last day"
          disabled={!editor.may.price}
          value={{ from: values.discountStartDate, to: values.discountEndDate }}
          onChange={({ from, to }) => set({ discountStartDate: from, discountEndDate: to })}
        />
        <Text as="p" variant="sm" tone="muted">
          Empty the price and the percentage to end the discount. It holds at every outlet, as far as that outlet's
          limit allows.{discountCap !== null && ` This store allows up to ${discountCap}%.`}
        </Text>
        {offered !== null && (
          <>
            <PacksOffOffer details={details} currency={currency} />
            {base?.volumeEnabled && <IdleTiers tiers={base.tiers} priceCents={offered} />}
          </>
        )}
        {offered !== null && offered > (values.discountPriceCents ?? offered) && (
          <Text as="p" variant="sm" tone="warning">
            This outlet charges {formatCurrency(offered, currency)}.
          </Text>
        )}
      </Stack>
    </ProductWorkspaceCard>
  );
}

export function TaxCard({ details, currency, editor }: EditorProps) {
  // Taxes are previewed for the store the details were loaded for, not for whichever is selected.
  const tax = useStoreTaxPreview({ id: details.storeId });
  // The unsaved value drives both the switch and the breakdown, so the preview changes as soon as
  // the switch does. The switch hangs on the right to change master data, not on the one to set
  // prices.
  const exempt = editor.master.field('taxExempt');
  return (
    <ProductWorkspaceCard title="Tax">
      <Stack>
        <Switch
          label="Tax exempt"
          hint="No tax is charged on this product, at any outlet."
          disabled={!editor.may.masters || editor.save.busy}
          checked={exempt.value}
          onChange={exempt.onChange}
        />
        <TaxBreakdownDisplay
          {...tax}
          displayPriceCents={editor.charge.unitPriceCents}
          taxExempt={exempt.value}
          currencyCode={currency}
        />
      </Stack>
    </ProductWorkspaceCard>
  );
}
