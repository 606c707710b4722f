// Offered to callers to come: fields of Bayloft's papers.
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { centsToDollars, dollarsToCents } from '#lib/money.ts';
import { productUoms } from '#services/bayloft/model.ts';
import { uomQtyToBase } from '#services/bayloft/pack-quantities.ts';
import { asUnitsHeader, openingUnitsBadge, timesUnitsHint } from '#services/bayloft/unit-words.ts';
import { cx, type FieldProps, FilterChip, MoneyField, type OneOfProps } from '#ui/index.ts';
import controls from './kit/controls.module.css';
import styles from './kit/packs.module.css';
import { PackCount, PackError, type PacksProps } from './kit/packs.tsx';

interface MoneyInputProps extends FieldProps {
  /** Cedis, or what else the outlet reckons in. */
  value: number;
  onChange(ghs: number): void;
  blankWhenZero?: boolean;
}

/**
 * The caller deals in whole currency units and the field in cents: 12.5 comes in and is shown from
 * 1250, and 1250 typed goes out as 12.5. A cleared field goes out as 0, so the caller gets a
 * number in either case.
 */
export function MoneyInput({ value, onChange, blankWhenZero, ...field }: MoneyInputProps) {
  // NaN and infinite amounts count as 0 cents. The test for blank looks at the cents, so such a
  // value leaves the field blank too when `blankWhenZero` is set.
  const cents = Number.isFinite(value) ? dollarsToCents(value) : 0;
  return (
    <MoneyField
      {...field}
      currency={useTillCurrency()}
      value={blankWhenZero && cents === 0 ? null : cents}
      onChange={(typed) => onChange(centsToDollars(typed ?? 0))}
    />
  );
}

/**
 * Generic over the ids, so that `onChange` hands back one of the given ids and not just a string.
 * A `value` that matches no option leaves all chips unselected, and pressing the selected chip
 * reports its id again.
 */
export function SelectRow<Id extends string>({ label, value, options, onChange }: OneOfProps<Id>) {
  return (
    <fieldset className={controls.chips}>
      <legend>{label}</legend>
      {options.map((option) => (
        <FilterChip
          key={option.id}
          label={option.label}
          selected={option.id === value}
          onPress={() => onChange(option.id)}
        />
      ))}
    </fieldset>
  );
}

/** All packs side by side. */
export function ProductUomQtyFields(packs: PacksProps) {
  // `blankWhenZero` is passed on as the caller gave it, whereas the short form and the dialog
  // always turn it on.
  const { product } = packs;
  // Packs of factor 24 and 1 with counts of 2 and 5 make 53.
  const total = uomQtyToBase(product, packs.qtyByUom);
  return (
    <div className={styles.columns}>
      {productUoms(product).map((unit) => (
        <div key={unit.id}>
          <b>{unit.label}</b>
          <small>{timesUnitsHint(product, unit.factor)}</small>
          <span className={styles.box}>
            <PackCount {...packs} unit={unit} />
          </span>
        </div>
      ))}
      <div>
        <b>{asUnitsHeader(product)}</b>
        <output className={cx(styles.sum, total <= 0 && 'muted')}>{openingUnitsBadge(product, total)}</output>
      </div>
      <PackError {...packs} />
    </div>
  );
}
