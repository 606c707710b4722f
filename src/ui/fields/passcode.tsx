import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Pressable } from '../controls/button.tsx';
import { Icon } from '../controls/icon.tsx';
import { cx } from '../cx.ts';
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
  disabled?: boolean;
}

/** Dots and keypad together. It listens to the keyboard too, unless another field or a dialog has it. */
export function PasscodeField({ value, onChange, onComplete, disabled, ...dots }: PasscodeFieldProps) {
  const { maxLength = PASSCODE_LENGTH, onDark } = dots;
  const box = useRef<HTMLDivElement>(null);
  const [activeKey, setActiveKey] = useState<string>();

  function add(digit: string) {
    if (value.length >= maxLength) return;
    onChange(value + digit);
    if (value.length + 1 === maxLength) onComplete?.(value + digit);
  }
  const remove = () => onChange(value.slice(0, -1));

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const deletes = event.key === 'Backspace';
    if (disabled || event.ctrlKey || event.metaKey || event.altKey || !(deletes || /^\d$/.test(event.key))) return;
    const typingElsewhere = event.target instanceof Element && event.target.matches('input, textarea, select');
    if (typingElsewhere || box.current?.closest('[aria-hidden="true"], [inert], [data-base-ui-inert]')) return;
    event.preventDefault();
    setActiveKey(event.key.toLowerCase());
    playPasscodeKeyClick(deletes ? 'delete' : 'digit');
    if (deletes) remove();
    else add(event.key);
  });

  useEffect(() => {
    const listeners = new AbortController();
    window.addEventListener('keydown', (event) => onKeyDown(event), { signal: listeners.signal });
    window.addEventListener('keyup', () => setActiveKey(undefined), { signal: listeners.signal });
    return () => listeners.abort();
  }, []);

  return (
    <div ref={box} className={styles.field}>
      <PasscodeDots {...dots} length={value.length} />
      <PasscodeKeypad onKeyPress={add} onDelete={remove} disabled={disabled} activeKey={activeKey} onDark={onDark} />
    </div>
  );
}
