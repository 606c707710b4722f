/*
 * Offers the return reasons as a select field and reports the chosen code together with whether
 * such goods go back into stock by default.
 */
import type { ReturnReason } from '#services/sales/returns/reasons.ts';
import { type FieldProps, SelectField } from '#ui/index.ts';

interface ReturnReasonPickerProps extends Omit<FieldProps, 'label'> {
  reasons: readonly ReturnReason[];
  value: string | null;
  placeholder?: string;
  /**
   * The flag falls back to true when the reason is not found or has no default; an explicit false
   * is kept.
   */
  onSelect(code: string, isRestockable: boolean): void;
}

export function ReturnReasonPicker({
  reasons,
  onSelect,
  placeholder = 'Select reason',
  ...field
}: ReturnReasonPickerProps) {
  return (
    <SelectField
      label="Reason"
      {...field}
      placeholder={placeholder}
      options={reasons.map(({ code, label }) => ({ id: code, label }))}
      onChange={(code) =>
        onSelect(code, reasons.find((reason) => reason.code === code)?.is_restockable_default ?? true)
      }
    />
  );
}
