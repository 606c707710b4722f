import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { Icon } from '../controls/icon.tsx';
import { KeyHint } from '../controls/key-hint.tsx';
import { cx } from '../cx.ts';
import { ClearButton } from './field.tsx';
import styles from './search-field.module.css';

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  value: string;
  onChange(text: string): void;
  onEnter?(): void;
  /** For screen readers; the placeholder by default. */
  label?: string;
  clearLabel?: string;
  keyHint?: string;
  /** For a white ground, on which a white field would vanish. */
  washed?: boolean;
  /** At the end, inside: a scan or filter button. */
  children?: ReactNode;
}

export function SearchField(props: SearchFieldProps) {
  const {
    onChange,
    onEnter,
    placeholder = 'Search',
    label = placeholder,
    clearLabel,
    keyHint,
    washed,
    className,
    children,
    ...input
  } = props;

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    input.onKeyDown?.(event);
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    // A search inside a form must not send it.
    event.preventDefault();
    onEnter?.();
  }

  return (
    <label className={cx(styles.search, washed && styles.washed, className)}>
      <Icon name="search-outline" />
      <input
        type="search"
        autoComplete="off"
        autoCapitalize="none"
        spellCheck={false}
        aria-label={label}
        placeholder={placeholder}
        {...input}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      {input.value ? (
        <ClearButton label={clearLabel} onPress={() => onChange('')} />
      ) : (
        keyHint && <KeyHint>{keyHint}</KeyHint>
      )}
      {children}
    </label>
  );
}
