/*
 * Draws the products of a campaign as table columns or as grid cards, with a bar for the ticked
 * ones. Nothing here holds state: the parts take the object that `stateOf` builds for a row, show
 * its discount, campaign price and standing, and hand taps back through its callbacks. Table and
 * card share the same stepper, price and buttons, so a change to one of these shows in both
 * layouts. The bar works on the selection as a whole and gets its own set of values.
 */
import { formatCurrency } from '#lib/money.ts';
import type { PromotionProductRow } from '#services/marketplace/promotions/campaign-api.ts';
import { getSubscriptionStatusLabel } from '#services/marketplace/promotions/campaigns.ts';
import {
  Button,
  Checkbox,
  type Column,
  CountBadge,
  cx,
  IconButton,
  Money,
  Pressable,
  ProductImage,
  ProductListThumb,
  Row,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import { DiscountStepper } from './discount-stepper.tsx';
import styles from './promotions.module.css';
import type { OptIns, ProductState } from './use-opt-ins.ts';

function PromoSubscriptionBadge({ status }: { status: string | null }) {
  // Every status but these two, null included, gets the warning tone.
  const tone = status === 'approved' ? 'success' : status === 'rejected' ? 'danger' : 'warning';
  const label = getSubscriptionStatusLabel(status);
  return (
    <span role="img" aria-label={`Promotion status: ${label}`} className={styles.badge}>
      <StatusBadge label={label} tone={tone} />
    </span>
  );
}

/**
 * Locked by `canEdit`, which is false offline, while the row is being sent, or without the right
 * to change it.
 */
const ProductStepper = ({ row, campaign, discountValue, canEdit, onDiscountChange }: ProductState) => (
  <DiscountStepper
    label={`Discount on ${row.name}`}
    campaign={campaign}
    value={discountValue}
    disabled={!canEdit}
    onChange={onDiscountChange}
  />
);

/**
 * An opted-in row shows no button until its discount differs from the saved one. A row without an
 * opt-in always shows "Opt-in", disabled until the typed discount is valid. With 10% saved, typing
 * 15 brings up "Update", and going back to 10 hides it again.
 */
function SaveButton({ row, isChanged, canEdit, isSubmitting, onSave }: ProductState) {
  if (row.subscription && !isChanged) return null;
  const title = row.subscription ? 'Update' : 'Opt-in';
  return (
    <Button
      size="sm"
      variant={isChanged ? 'primary' : 'secondary'}
      title={title}
      aria-label={`${title} ${row.name}`}
      disabled={!isChanged || !canEdit}
      loading={isSubmitting}
      onPress={onSave}
    />
  );
}

/**
 * A row without an opt-in has nothing to remove, so this gives its null `subscription` and React
 * draws nothing.
 */
const RemoveButton = ({ row, canRemove, onRemove }: ProductState) =>
  row.subscription && (
    <IconButton
      icon="trash-outline"
      label={`Remove ${row.name}`}
      title="Remove"
      className={styles.remove}
      disabled={!canRemove}
      onPress={onRemove}
    />
  );

/**
 * One icon with two meanings. On an opted-in row it ends the opt-in by a call to the cloud, on any
 * other it only empties the typed text. Hence the different conditions: removal asks for
 * `canRemove`, clearing for `canEdit`.
 */
function Cross({ row, discountValue, canEdit, canRemove, onRemove, onDiscountChange }: ProductState) {
  if (row.subscription)
    return <IconButton icon="close" label="Opt-out of campaign" disabled={!canRemove} onPress={onRemove} />;
  if (discountValue === '') return null;
  return (
    <IconButton icon="close" label="Reset discount input" disabled={!canEdit} onPress={() => onDiscountChange('')} />
  );
}

/**
 * Null stands for a discount that is empty or out of bounds, so a dash shows instead of a
 * misleading price.
 */
const CampaignPrice = ({ priceCents, currency }: { priceCents: number | null; currency: string }) =>
  priceCents === null ? (
    <Text tone="muted">—</Text>
  ) : (
    <Money cents={priceCents} currency={currency} tone="success" weight="bold" />
  );

/**
 * Takes the row itself as its props, so that it can serve both as a column's `render` and as an
 * element with the row spread into it.
 */
const Standing = ({ subscription }: PromotionProductRow) =>
  subscription ? <PromoSubscriptionBadge status={subscription.status} /> : <Text tone="muted">Available</Text>;

/** In a narrow table SKU and status stand under the name. */
export const productColumns = (
  stateOf: OptIns['stateOf'],
  currency: string,
  isWide: boolean,
): Column<PromotionProductRow>[] => [
  {
    key: 'name',
    label: 'Product',
    flex: 1.5,
    // The one column without a fixed width. The others add up to 518 in the narrow table and to
    // 774 once SKU and status have columns of their own, and the name gets the rest. When narrow,
    // "Available" joins the SKU line as plain text and the badge appears only for an opted-in row.
    render: (row) => (
      <Row>
        <ProductListThumb imageUrl={row.image_url} thumbnailUrl={row.image_thumbnail_url} />
        <div className={styles.wrapping}>
          <Text as="div" weight="semiBold" lines={2}>
            {row.name}
          </Text>
          {!isWide && (
            <Row gap="xs" wrap>
              <Text variant="sm" tone="muted">
                {row.sku || '—'}
                {!row.subscription && ' · Available'}
              </Text>
              {row.subscription && <Standing {...row} />}
            </Row>
          )}
        </div>
      </Row>
    ),
  },
  ...(isWide ? [{ key: 'sku', label: 'SKU', width: 120, render: (row: PromotionProductRow) => row.sku || '—' }] : []),
  {
    key: 'price',
    label: 'Price',
    width: 96,
    align: 'right',
    render: (row) => <Money cents={row.price_cents} currency={currency} />,
  },
  { key: 'discount', label: 'Discount', width: 170, render: (row) => <ProductStepper {...stateOf(row)} /> },
  {
    key: 'campaign',
    label: 'Campaign',
    width: 104,
    align: 'right',
    render: (row) => <CampaignPrice priceCents={stateOf(row).priceCents} currency={currency} />,
  },
  ...(isWide ? [{ key: 'status', label: 'Status', width: 136, render: Standing }] : []),
  {
    key: 'actions',
    label: 'Actions',
    width: 148,
    align: 'right',
    // Both buttons may be missing at once only for a row that has no opt-in to remove and no save
    // to offer, which cannot happen: `SaveButton` stays for rows without an opt-in, `RemoveButton`
    // for those with one.
    render: (row) => (
      <Row justify="flex-end" gap="xs">
        <SaveButton {...stateOf(row)} />
        <RemoveButton {...stateOf(row)} />
      </Row>
    ),
  },
];

/**
 * `currency` is taken out first, and the rest is passed on whole to the smaller parts. The picture
 * toggles the selection just as the checkbox does, so it is kept out of the tab order and hidden
 * from screen readers, which would otherwise meet the same control twice. The normal price is
 * struck through as soon as there is a campaign price, be it from a saved discount or from a valid
 * one still being typed.
 */
export function PromotionProductGridCard({ currency, ...state }: ProductState & { currency: string }) {
  const { row, isSelected, priceCents, onToggleSelect } = state;
  return (
    <li className={cx(styles.card, isSelected && styles.selected)} aria-label={row.name}>
      <Row justify="space-between" gap="xs">
        <Checkbox
          aria-label={isSelected ? 'Deselect product' : 'Select product'}
          checked={isSelected}
          onChange={onToggleSelect}
        />
        {row.subscription && <PromoSubscriptionBadge status={row.subscription.status} />}
      </Row>
      <Pressable tabIndex={-1} aria-hidden className={styles.picture} onPress={onToggleSelect}>
        <ProductImage fit="contain" size="small" imageUrl={row.image_url} thumbnailUrl={row.image_thumbnail_url} />
      </Pressable>
      <Text weight="semiBold" lines={2} className={styles.name}>
        {row.name}
      </Text>
      <Row justify="space-between" gap="xs" className={styles.actions}>
        <Text tone="muted" numeric className={cx(priceCents !== null && styles.struck)}>
          {formatCurrency(row.price_cents, currency)}
        </Text>
        <Cross {...state} />
      </Row>
      <ProductStepper {...state} />
      <div>
        <CampaignPrice priceCents={priceCents} currency={currency} />
      </div>
      <Row justify="space-between" gap="xs" className={styles.actions}>
        <SaveButton {...state} />
        <RemoveButton {...state} />
      </Row>
    </li>
  );
}

/**
 * "Apply" only writes the discount into the ticked rows, while "Opt-in" sends them. "Clear"
 * ignores `disabled`, because dropping the selection needs neither network nor rights.
 */
export const BulkOptInBar = ({ campaign, selectedCount, disabled, ...bar }: OptIns['bar']) => (
  <Row wrap grow justify="space-between">
    <Row>
      <CountBadge count={selectedCount} max={99_999} />
      <Text weight="semiBold">{selectedCount === 1 ? 'product selected' : 'products selected'}</Text>
      <Button size="sm" variant="ghost" title="Clear" onPress={bar.onClearSelection} />
    </Row>
    <Row>
      <DiscountStepper
        label="Discount on the selected products"
        campaign={campaign}
        value={bar.bulkDiscount}
        disabled={disabled}
        onChange={bar.onBulkDiscountChange}
      />
      <Button variant="secondary" title="Apply" disabled={disabled} onPress={bar.onApplyDiscount} />
      <Button title="Opt-in" disabled={disabled} loading={bar.bulkSubmitting} onPress={bar.onOptInSelected} />
    </Row>
  </Row>
);
