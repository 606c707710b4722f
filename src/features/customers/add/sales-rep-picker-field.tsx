/*
 * Picks a sales rep by user id, or nobody. The select works with string ids, so a 'pool' row
 * stands for nobody and is turned back into null on its way to the parent.
 */
import type { SalesRepOption } from '#services/customers/books/cover-reads.ts';
import { SearchableSelect } from '#ui/index.ts';

const POOL = 'pool';

interface SalesRepPickerFieldProps {
  label: string;
  reps: readonly SalesRepOption[];
  /** A user's id; null is nobody. */
  value: string | null;
  onChange(userId: string | null): void;
  placeholder?: string;
  allowNone?: boolean;
  noneLabel?: string;
  helperText?: string;
}

export function SalesRepPickerField(props: SalesRepPickerFieldProps) {
  // With allowNone the none label also replaces the placeholder, so a null value reads as the pool
  // although no row has that value.
  const { reps, allowNone, placeholder = 'Select Sales Rep', noneLabel = 'Store pool (no owner)' } = props;
  const options = reps.map(({ userId, displayName }) => ({ id: userId, label: displayName }));
  return (
    <SearchableSelect
      label={props.label}
      hint={props.helperText}
      placeholder={allowNone ? noneLabel : placeholder}
      options={allowNone ? [{ id: POOL, label: noneLabel }, ...options] : options}
      value={props.value}
      onChange={(id) => props.onChange(id === POOL ? null : id)}
    />
  );
}
