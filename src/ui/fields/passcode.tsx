/*
 * Takes a passcode from on-screen keys, the physical keyboard or a paste, and shows its length as
 * dots. The caller owns the digits: each way of typing works out a new string from `value` and
 * hands it to `onChange`. Screen keys add a digit at once, while keyboard digits first pass a
 * check for a barcode scanner, which also types as a keyboard. The keyboard is heard on the whole
 * window, so the field needs no focus.
 */
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
import { SCAN_MAX_GAP_MS } from '../scanner/scan-reader.ts';
import { keysInRow, useUndoScan } from '../scanner/scans.ts';
import { playPasscodeKeyClick } from './key-click.ts';
import styles from './passcode.module.css';

const PASSCODE_LENGTH = 6;

interface PasscodeDotsProps {
  length: number;
  maxLength?: number;
  error?: boolean;
  onDark?: boolean;
}

export function PasscodeDots({ length, maxLength = PASSCODE_LENGTH, error, onDark }: PasscodeDotsProps) {
  const places = Array.from({ length: maxLength }, (_, place) => place);
  return (
    <div
      role="img"
      aria-label={`${length} of ${maxLength} digits`}
      className={cx(styles.dots, error && styles.dotsError, onDark && styles.onDark)}
    >
      {places.map((place) => (
        <i key={place} className={cx(place < length && styles.on)} />
      ))}
    </div>
  );
}

interface PasscodeKeypadProps {
  onKeyPress(digit: string): void;
  onDelete(): void;
  disabled?: boolean;
  /** Drawn pressed, to mirror the keyboard: a digit or `backspace`. */
  activeKey?: string;
  onDark?: boolean;
}

export function PasscodeKeypad({ onKeyPress, onDelete, disabled, activeKey, onDark }: PasscodeKeypadProps) {
  const key = (name: string) => ({
    disabled,
    'data-active': name === activeKey || undefined,
    // A tapped key must not keep the focus, or Enter would type it again.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    // The click sounds before the key is handled, so also for a digit that a full field ignores.
    // Physical keys do not come through here and play their own sound in `onKeyDown`.
    onPress() {
      playPasscodeKeyClick(name === 'backspace' ? 'delete' : 'digit');
      if (name === 'backspace') onDelete();
      else onKeyPress(name);
    },
  });
  return (
    <div className={cx(styles.passcode, onDark && styles.onDark)}>
      {[...'123456789'].map((digit) => (
        <Pressable key={digit} {...key(digit)}>
          {digit}
        </Pressable>
      ))}
      <span />
      <Pressable {...key('0')}>0</Pressable>
      <Pressable aria-label="Delete" className={styles.passcodeBack} {...key('backspace')}>
        <Icon name="backspace-outline" size={24} />
      </Pressable>
    </div>
  );
}

export interface PasscodeFieldProps extends Omit<PasscodeDotsProps, 'length'> {
  value: string;
  onChange(digits: string): void;
  /** The last digit is in. */
  onComplete?(digits: string): void;
  onEnter?(digits: string): void;
  disabled?: boolean;
  /** A line between the dots and the keys. */
  status?: ReactNode;
  /** Smaller keys, where much else shares the screen. */
  compact?: boolean;
}

const comesFrom = ({ target }: Event, selector: string) => target instanceof Element && target.matches(selector);

/** Dots and keypad together. It listens to the keyboard too, unless another field or a dialog has it. */
export function PasscodeField(props: PasscodeFieldProps) {
  const { value, onChange, onComplete, onEnter, disabled, status, compact, ...dots } = props;
  const { maxLength = PASSCODE_LENGTH, onDark } = dots;
  const box = useRef<HTMLDivElement>(null);
  const [activeKey, setActiveKey] = useState<string>();

  // `onComplete` gets the digits as an argument because `value` still holds the old ones until the
  // next render.
  function set(digits: string) {
    onChange(digits);
    if (digits.length === maxLength) onComplete?.(digits);
  }
  // A full field ignores further digits, so `onComplete` does not fire again for a seventh.
  const add = (digit: string) => value.length < maxLength && set(value + digit);
  const remove = () => onChange(value.slice(0, -1));

  const lastDigit = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Undoing a scan also drops the waiting digit, which would otherwise be added after the old text
  // is back.
  const beforeScan = useUndoScan(value, (digits) => {
    clearTimeout(lastDigit.current);
    onChange(digits);
  });
  // A digit still waiting when the field goes away must not reach `onChange` or `onComplete`.
  useEffect(() => () => clearTimeout(lastDigit.current), []);

  /** The digit that makes a passcode whole waits until it is clear that no scanner types on. */
  function type(digit: string) {
    // With six places, a sixth digit that follows others quickly waits for `SCAN_MAX_GAP_MS`. If a
    // seventh comes in that time, `onKeyDown` has already cleared the timer, and the count of 7
    // puts back the text from before the run. A last digit typed after a pause has a count of 1
    // and is added at once.
    const inRow = keysInRow();
    if (inRow > maxLength) return value !== beforeScan.current && onChange(beforeScan.current);
    if (inRow === 1 || value.length !== maxLength - 1) return add(digit);
    lastDigit.current = setTimeout(add, SCAN_MAX_GAP_MS, digit);
  }

  // The listeners sit on the window, so the field has to check for itself whether a key is meant
  // for it. Being inside a hidden or inert part of the page means that something else, such as a
  // dialog, has the keyboard.
  const hears = (event: Event) =>
    !disabled &&
    !comesFrom(event, 'input, textarea, select') &&
    !box.current?.closest('[aria-hidden="true"], [inert], [data-base-ui-inert]');

  // As an effect event this sees the current `value` and props, though the listener is attached
  // only once. Held keys and shortcuts are ignored.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!hears(event) || event.repeat || event.ctrlKey || event.metaKey || event.altKey) return;
    // On a button or link, Enter already presses that element and must not submit the passcode
    // too.
    if (event.key === 'Enter' && !comesFrom(event, 'button, a')) onEnter?.(value);
    const deletes = event.key === 'Backspace' || event.key === 'Delete';
    if (!deletes && !/^\d$/.test(event.key)) return;
    event.preventDefault();
    setActiveKey(deletes ? 'backspace' : event.key);
    playPasscodeKeyClick(deletes ? 'delete' : 'digit');
    // Any digit or delete key cancels the waiting digit; `type` then decides anew.
    clearTimeout(lastDigit.current);
    if (deletes) remove();
    else type(event.key);
  });

  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const digits = event.clipboardData?.getData('text').replace(/\D/g, '');
    // A paste replaces what was there: `12-34 5678` gives `123456` with six places, and completes
    // the passcode at once. Text without digits changes nothing.
    if (digits && hears(event)) set(digits.slice(0, maxLength));
  });

  // From the first frame on: a cashier types as soon as she sees the dots.
  useLayoutEffect(() => {
    // One abort removes all three listeners.
    const listeners = new AbortController();
    const { signal } = listeners;
    window.addEventListener('keydown', (event) => onKeyDown(event), { signal });
    window.addEventListener('keyup', () => setActiveKey(undefined), { signal });
    window.addEventListener('paste', (event) => onPaste(event), { signal });
    return () => listeners.abort();
  }, []);

  return (
    <div ref={box} className={cx(styles.field, Boolean(status) && styles.withStatus, compact && styles.compact)}>
      <PasscodeDots {...dots} length={value.length} />
      {status}
      <PasscodeKeypad onKeyPress={add} onDelete={remove} disabled={disabled} activeKey={activeKey} onDark={onDark} />
    </div>
  );
}
