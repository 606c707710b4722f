// Entering a product's quantity in its packs: all side by side, the largest alone, or all in a dialog.
import { use } from 'react';
import { ProductThumb } from '#features/shared/product-cells.tsx';
import { useUSBBarcodeScanner } from '#features/till/shortcuts/use-barcode-scanner.ts';
import { type BayloftProduct, type BayloftUnit, productUoms } from '#services/bayloft/model.ts';
import {
  inKnownPacks,
  packCount,
  packCountError,
  primaryReceiveUom,
  type QtyByUom,
  qtyBreakdownText,
  secondaryPackCount,
  toBaseQty,
  uomQtyToBase,
} from '#services/bayloft/pack-quantities.ts';
import { catalogBuyCostGhs, formatReceiveCost } from '#services/bayloft/receive-lines.ts';
import { openingUnitsBadge } from '#services/bayloft/unit-words.ts';
import { Button, cx, Pressable, Sheet } from '#ui/index.ts';
import styles from './packs.module.css';
import { LineKeysContext, QtyInput } from './qty-input.tsx';

export interface PacksProps {
  product: BayloftProduct;
  /**
   * Keyed by unit id. A count may be NaN, which the field hands up for a text that is no number.
   */
  qtyByUom: QtyByUom;
  /** The unit is the one that was typed. */
  onChange(qtyByUom: QtyByUom, uomId?: string): void;
  /**
   * Put before the product's name in spoken labels; without it the labels are trimmed, so no
   * leading space stays.
   */
  accessibilityPrefix?: string;
  /**
   * Shows 0 as an empty field; the count itself stays 0.
   */
  blankWhenZero?: boolean;
  /** Why the quantity is refused. One that is too large says so by itself. */
  error?: string | null;
}

/**
 * A change hands up the whole set of counts, with this unit's count spread last so that it wins
 * over the earlier one. An `error` from the caller marks the field whatever its count, while
 * packCountError gets this one count alone, so a refused count in another pack leaves this field
 * unmarked.
 */
export function PackCount({ unit, ...packs }: PacksProps & { unit: BayloftUnit }) {
  const { product, qtyByUom, onChange, accessibilityPrefix = '', blankWhenZero, error } = packs;
  const value = packCount(qtyByUom, unit.id);
  return (
    <QtyInput
      value={value}
      onChange={(count) => onChange({ ...inKnownPacks(product, qtyByUom), [unit.id]: count }, unit.id)}
      accessibilityLabel={`${accessibilityPrefix} ${product.name} ${unit.label}`.trim()}
      fractional={unit.isFractional}
      blankWhenZero={blankWhenZero}
      invalid={Boolean(error) || packCountError({ [unit.id]: value }) !== null}
    />
  );
}

/**
 * One message for all packs together: the caller's `error` first, else what packCountError finds.
 * A NaN in one pack silences both, so crates NaN and bottles 5 show nothing here even when `error`
 * is set.
 */
export function PackError({ error, qtyByUom }: PacksProps) {
  // A text that is no number has its reason in its own field.
  const isRefused = Object.keys(qtyByUom).some((id) => Number.isNaN(packCount(qtyByUom, id)));
  // With `||` an empty `error` falls through to the count check just as null does. If that finds
  // nothing either, the value is falsy and no alert is drawn.
  const text = !isRefused && (error || packCountError(qtyByUom));
  return (
    text && (
      <p role="alert" className={styles.error}>
        {text}
      </p>
    )
  );
}

interface PrimaryPackProps extends PacksProps {
  /** Those with a field; without them the largest. */
  units?: readonly BayloftUnit[];
  /**
   * Nothing is opened here; the caller has to show the remaining packs.
   */
  onMore(): void;
}

/**
 * The short form of the entry, with the other packs behind a button. That button depends on the
 * product having more than one pack, not on `units`, so it is there even when each pack already
 * has its field.
 */
export function PrimaryPackQty({ onMore, units, ...packs }: PrimaryPackProps) {
  const { product, qtyByUom, accessibilityPrefix = '' } = packs;
  // Only a missing `units` falls back to the primary pack; an empty array is taken as it is and
  // gives no fields.
  const shown = units ?? [primaryReceiveUom(product)];
  // Takes `shown` as well, because a pack with a field of its own needs no mark. The result drives
  // the "+n", the highlight on the button and the breakdown in brackets.
  const others = secondaryPackCount(product, qtyByUom, shown);
  // The tag is left out where it would repeat the field: 5 typed in a lone pack of factor 1 is 5
  // base units. With factor 24, 2 typed makes 48, which is worth showing. A NaN total fails `total
  // > 0` and hides the tag too.
  const total = uomQtyToBase(product, qtyByUom);
  return (
    <div className={styles.primary}>
      {shown.map((unit) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the input is inside
        <label key={unit.id} className={styles.box}>
          <span className="clip">{unit.label}</span>
          <PackCount {...packs} unit={unit} blankWhenZero />
        </label>
      ))}
      {productUoms(product).length > 1 && (
        <Pressable
          className={cx(styles.more, others > 0 && styles.moreUsed)}
          aria-label={`${accessibilityPrefix} more pack sizes`.trim()}
          onPress={onMore}
        >
          more…
          {others > 0 && <b>+{others}</b>}
        </Pressable>
      )}
      {total > 0 && (others > 0 || shown.some(({ factor }) => factor > 1)) && (
        <small className={styles.tag}>
          {openingUnitsBadge(product, total)}
          {others > 0 && ` (${qtyBreakdownText(product, qtyByUom)})`}
        </small>
      )}
      <PackError {...packs} />
    </div>
  );
}

/**
 * `product` may be undefined so that a caller can keep the modal mounted while no product is
 * chosen.
 */
interface UomPackModalProps extends Omit<PacksProps, 'product'> {
  visible: boolean;
  product: BayloftProduct | undefined;
  /**
   * Adds the cost to each pack and a sentence on where it comes from; left out, neither is drawn.
   */
  showCatalogCost?: boolean;
  onClose(): void;
  /**
   * Reset only reports; emptying the counts is up to the caller, and the dialog does not close
   * itself.
   */
  onClear(): void;
}

function costOf(unit: BayloftUnit): string {
  // Only null reads as having no cost, so a cost of 0 is formatted like another amount.
  const cost = catalogBuyCostGhs(unit);
  return cost === null ? 'No cost on this unit' : formatReceiveCost(cost);
}

/** Every change counts at once; "Apply & close" only closes. */
export function UomPackModal({ visible, product, showCatalogCost, onClose, onClear, ...rest }: UomPackModalProps) {
  // The handlers of the paper around this modal, not the ones provided to the fields further down.
  // Null outside a provider, which leaves the scanner off.
  const paper = use(LineKeysContext);
  function onScan(code: string): void {
    // Closing is asked for first, so that the outer handler does not lead to a line that lies
    // behind an open dialog.
    onClose();
    paper?.onScan(code);
  }
  // Without the test on `visible`, a modal that is mounted but hidden would take scans as well.
  useUSBBarcodeScanner({ onScan, inDialog: true, enabled: visible && paper !== null });
  // Has to stay below the hooks: React needs the same hooks in the same order on each render, and
  // `product` can change from undefined to a product while the modal is mounted.
  if (!product) return null;
  // `rest` lacks the product, which is added once it is known to exist. The fields below also get
  // their own line keys: Enter goes from pack to pack through the list, and after the last one it
  // closes the dialog.
  const packs = { ...rest, product };
  return (
    <Sheet
      visible={visible}
      onClose={onClose}
      onSubmit={onClose}
      closeLabel="Close pack quantities"
      title={
        <span className={styles.heading}>
          <ProductThumb product={product} />
          {product.name}
        </span>
      }
      subtitle={`SKU: ${product.sku || '—'} · Pack quantities`}
      footer={
        <>
          <Button variant="secondary" title="Reset" aria-label="Reset pack quantities" onPress={onClear} />
          <Button type="submit" title="Apply & close" aria-label="Apply pack quantities" />
        </>
      }
    >
      <p className="muted">
        Enter qty at each pack size. Totals convert to base units.
        {showCatalogCost &&
          ' Cost comes from the product’s units and pricing. If the supplier asks another, press Cost afterwards.'}
      </p>
      <LineKeysContext value={{ onEnter: onClose, onScan }}>
        <ul className={styles.packs}>
          {productUoms(product).map((unit) => (
            <li key={unit.id}>
              <span>
                <b>{unit.label}</b>
                <small>
                  {unit === primaryReceiveUom(product) ? 'Primary pack' : 'Secondary pack'}
                  {showCatalogCost && ` · ${costOf(unit)}`}
                </small>
              </span>
              <span className={styles.box}>
                <PackCount {...packs} unit={unit} blankWhenZero />
              </span>
              <small className="num">
                {openingUnitsBadge(product, toBaseQty(product, unit.id, rest.qtyByUom[unit.id]))}
              </small>
            </li>
          ))}
        </ul>
      </LineKeysContext>
      <PackError {...packs} />
      <p className={styles.total}>
        Total base quantity <output>{openingUnitsBadge(product, uomQtyToBase(product, rest.qtyByUom))}</output>
      </p>
    </Sheet>
  );
}
