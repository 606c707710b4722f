// Offered to callers to come: a choice between a few words in a sign-up step.
import { Segmented } from '#ui/index.ts';

interface SegmentedProps<Value extends string> {
  /** For screen readers. */
  label: string;
  value: Value;
  options: readonly { value: Value; label: string; disabled?: boolean }[];
  onChange(value: Value): void;
}

export function SignupSegmentedControl<Value extends string>({ options, ...group }: SegmentedProps<Value>) {
  return <Segmented fullWidth {...group} options={options.map(({ value, ...option }) => ({ id: value, ...option }))} />;
}
