/*
 * Renders two form fields that look alike, with a chevron at the end: a native select for a short
 * list, and a button whose press is left to the caller. Both split their props between the
 * surrounding Field and the control, then spread the `control` props that Field hands to its
 * render function onto the select or the button. Neither keeps the choice itself: it comes in by
 * `value`, and a callback tells the caller what was done.
 */
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import type { Option } from '../controls/option.ts';
import { cx } from '../cx.ts';
import styles from './field.module.css';
import { Field, type FieldProps, splitFieldProps } from './field.tsx';
import { openByKey } from './open-by-key.ts';

export interface SelectFieldProps<Id extends string> extends FieldProps {
  options: readonly Option<Id>[];
  /**
   * Null, or an id that no option has, shows the placeholder.
   */
  value: Id | null;
  onChange(id: Id): void;
  placeholder?: string;
  disabled?: boolean;
}

/** One of a short list, in the device's own picker. */
export function SelectField<Id extends string>(props: SelectFieldProps<Id>) {
  const [field, { options, value, onChange, placeholder = 'Select', disabled }] = splitFieldProps(props);
  // With options a and b, a value of c finds nothing, so the select gets an empty value and the
  // placeholder option is rendered to match it. Once something is chosen that option goes: the
  // choice can be replaced here, but not emptied.
  const chosen = options.find((option) => option.id === value);
  return (
    <Field {...field}>
      {(control) => (
        <>
          <select
            {...control}
            className={cx(styles.control, styles.picker, !chosen && styles.placeholder)}
            disabled={disabled}
            value={chosen?.id ?? ''}
            onChange={(event) => onChange(event.target.value as Id)}
            onKeyDown={openByKey}
          >
            {!chosen && (
              <option value="" disabled>
                {placeholder}
              </option>
            )}
            {options.map(({ id, label, disabled }) => (
              <option key={id} value={id} disabled={disabled}>
                {label}
              </option>
            ))}
          </select>
          <Icon name="chevron-down" size={16} className={styles.chevron} />
        </>
      )}
    </Field>
  );
}

interface PickerFieldProps extends FieldProps {
  /** What has been chosen, in words. */
  value: string | null | undefined;
  placeholder?: string;
  disabled?: boolean;
  onPress(): void;
}

/** For a choice that opens a sheet of its own. */
export function PickerField(props: PickerFieldProps) {
  // `disabled` and `onPress` stay in `button` and reach the Pressable by the spread. An empty
  // `value` counts as nothing chosen, just as null does.
  const [field, { value, placeholder = 'Select', ...button }] = splitFieldProps(props);
  return (
    <Field {...field}>
      {(control) => (
        <>
          <Pressable
            {...control}
            {...button}
            aria-description={value || undefined}
            className={cx(styles.control, styles.picker, !value && styles.placeholder)}
          >
            {value || placeholder}
          </Pressable>
          <Icon name="chevron-down" size={16} className={styles.chevron} />
        </>
      )}
    </Field>
  );
}
