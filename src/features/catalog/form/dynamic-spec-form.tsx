/*
 * Draws a labelled control for each spec field, with its unit, help text and error, and passes
 * every change up under the field's key. `SpecControl` chooses the control from `field_type` and
 * the available options. Values arrive as `unknown` and no state is kept here, so each control
 * turns what it gets into something it can show.
 */
import type { JsonRecord } from '#lib/values.ts';
import { firstNumber, toggled } from '#lib/values.ts';
import type { SpecField } from '#services/catalog/taxonomy/platform-catalog.ts';
import { DatePickerField, FilterChip, NumberField, Row, Stack, Switch, Text, TextField } from '#ui/index.ts';

/**
 * Applies to `number` and `decimal` fields; an `integer` field allows 0 decimals.
 */
const MOST_DECIMALS = 6;

interface ControlProps {
  field: SpecField;
  value: unknown;
  onChange(value: unknown): void;
}

/** Text that is no number gives null, so that a required field is asked for again and not stored empty. */
const SpecNumber = ({ field, value, onChange }: ControlProps) => (
  <NumberField
    signed
    inputMode="decimal"
    decimals={field.field_type === 'integer' ? 0 : MOST_DECIMALS}
    label={field.label}
    labelAt="hidden"
    placeholder={field.placeholder || field.label}
    value={firstNumber(value)}
    onChange={(number) => onChange(number)}
  />
);

/**
 * A multiselect reports a whole new array, a single choice just the option. Pressing the chosen
 * option of a single choice reports it again and doesn't clear it.
 */
function SpecChips({ field, value, onChange }: ControlProps) {
  const many = field.field_type === 'multiselect';
  // Brings both kinds to a list for the `includes` test. The value "red" becomes ["red"] for a
  // single choice, but counts as nothing chosen for a multiselect, which accepts only an array.
  const chosen: unknown[] = many ? (Array.isArray(value) ? value : []) : [value];
  return (
    <Row wrap role="group" aria-label={field.label}>
      {field.enum_options.map((option) => (
        <FilterChip
          key={option}
          label={option}
          selected={chosen.includes(option)}
          onPress={() => onChange(many ? toggled(chosen, option) : option)}
        />
      ))}
    </Row>
  );
}

function SpecControl(props: ControlProps) {
  const { field, value, onChange } = props;
  const { field_type: type, label, placeholder } = field;
  // Labels are hidden because `DynamicSpecForm` already draws them above. `value` is left out, as
  // each control converts it differently.
  const plain = { label, labelAt: 'hidden', onChange } as const;
  if (type === 'bool' || type === 'boolean') {
    return <Switch aria-label={label} checked={Boolean(value)} onChange={onChange} />;
  }
  // A choice field without options would draw no chips, so it falls through to the text field and
  // can still be filled in.
  if (['select', 'list', 'multiselect'].includes(type) && field.enum_options.length > 0)
    return <SpecChips {...props} />;
  if (['integer', 'number', 'decimal'].includes(type)) return <SpecNumber {...props} />;
  if (type === 'date') return <DatePickerField {...plain} value={typeof value === 'string' ? value : ''} />;
  // Unknown types end here too. `??` keeps 0 and false visible as text and turns only null or
  // undefined into an empty field.
  return <TextField {...plain} placeholder={placeholder || label} value={String(value ?? '')} />;
}

interface DynamicSpecFormProps {
  fields: readonly SpecField[];
  values: JsonRecord;
  onChange(key: string, value: unknown): void;
  errors?: Record<string, string | undefined>;
}

/** The fields that a platform category asks of its products. */
export function DynamicSpecForm({ fields, values, onChange, errors = {} }: DynamicSpecFormProps) {
  return (
    <Stack gap="lg">
      {fields.map((field) => (
        <Stack key={field.key} gap="xs">
          <Text variant="sm" weight="semiBold">
            {field.label}
            {field.is_required && <Text tone="danger"> *</Text>}
            {field.unit && ` (${field.unit})`}
          </Text>
          <SpecControl field={field} value={values[field.key]} onChange={(value) => onChange(field.key, value)} />
          {field.help_text && (
            <Text variant="xs" tone="muted">
              {field.help_text}
            </Text>
          )}
          {errors[field.key] && (
            <Text variant="xs" tone="danger" role="alert">
              {errors[field.key]}
            </Text>
          )}
        </Stack>
      ))}
    </Stack>
  );
}
