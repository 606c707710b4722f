/*
 * Renders one-line and multi-line text inputs in a Field. Neither holds its text: it comes in by
 * `value`, and each change is reported as a plain string. Props that the components don't name go
 * on to the element, and the order of the spreads decides which wins: the caller's beat the
 * defaults before them, the Field's `control` props beat the caller's, and what is written after
 * both beats them all.
 */
import type { ChangeEvent, ComponentProps, ReactNode } from 'react';
import { Icon, type IconName } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import styles from './field.module.css';
import { ClearButton, Field, type FieldProps, splitFieldProps } from './field.tsx';

/**
 * The native `onChange` and `prefix` are left out because they are declared anew below with other
 * types.
 */
export interface TextFieldProps extends FieldProps, Omit<ComponentProps<'input'>, 'onChange' | 'size' | 'prefix'> {
  value: string;
  /** The event is missing where the field was cleared by its button. */
  onChange(text: string, event?: ChangeEvent<HTMLInputElement>): void;
  /** Enter was pressed. Not needed inside a form. */
  onEnter?(): void;
  clearable?: boolean;
  selectOnFocus?: boolean;
  icon?: IconName;
  prefix?: ReactNode;
  suffix?: ReactNode;
  align?: 'start' | 'end';
}

export function TextField(props: TextFieldProps) {
  // `onFocus` and `onKeyDown` stay in `input` and are called from the handlers below, which would
  // otherwise replace them.
  const [field, { onChange, onEnter, clearable, selectOnFocus, icon, prefix, suffix, align, ...input }] =
    splitFieldProps(props);
  return (
    <Field {...field}>
      {(control) => (
        <>
          {icon && <Icon name={icon} />}
          {prefix && <span className={styles.affix}>{prefix}</span>}
          <input
            autoComplete="off"
            {...input}
            {...control}
            // The floating label tells an empty field by its placeholder.
            placeholder={input.placeholder || ' '}
            className={cx(styles.control, align === 'end' && styles.end)}
            onChange={(event) => onChange(event.target.value, event)}
            onFocus={(event) => {
              // Selects before the caller's handler runs, so that handler can still change the
              // selection.
              if (selectOnFocus) event.target.select();
              input.onFocus?.(event);
            }}
            onKeyDown={(event) => {
              input.onKeyDown?.(event);
              // Enter that confirms composed text, as in Japanese input, doesn't count as the end
              // of typing. Without `onEnter` the key keeps its default, so a form around the field
              // can submit.
              if (!onEnter || event.key !== 'Enter' || event.nativeEvent.isComposing) return;
              event.preventDefault();
              onEnter();
            }}
          />
          {clearable && input.value && !input.disabled && !input.readOnly && (
            <ClearButton onPress={() => onChange('')} />
          )}
          {suffix && <span className={styles.affix}>{suffix}</span>}
        </>
      )}
    </Field>
  );
}

/**
 * The props come last, so a `labelAt` from the caller beats the one set here.
 */
export const AnimatedInfield = (props: TextFieldProps) => <TextField labelAt="inside" {...props} />;

export interface TextAreaProps extends FieldProps, Omit<ComponentProps<'textarea'>, 'onChange'> {
  value: string;
  onChange(text: string): void;
}

/**
 * Enter has no handling of its own here and starts a new line. The space as placeholder serves the
 * floating label, as in the one-line field.
 */
export function TextArea(props: TextAreaProps) {
  const [field, { onChange, ...area }] = splitFieldProps(props);
  return (
    <Field {...field}>
      {(control) => (
        <textarea
          rows={3}
          {...area}
          {...control}
          placeholder={area.placeholder || ' '}
          className={styles.control}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}
