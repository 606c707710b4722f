import type { ComponentProps, MouseEvent, ReactElement } from 'react';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { cx } from '../cx.ts';
import '../hooks/second-press.ts';
import styles from './button.module.css';
import { Icon, type IconName } from './icon.tsx';
import { KeyHint } from './key-hint.tsx';
import { Spinner } from './progress.tsx';

export interface PressableProps extends ComponentProps<'button'> {
  /** Like `onClick`, without the event: any action can be handed in as it is. */
  onPress?: () => void;
  /** Looks and reads as disabled while a form lacks something. Pressed all the same, it has the form say what. */
  unfinished?: boolean;
}

/** A button without a look, which submits no form unless asked to. */
export function Pressable({ onPress, onClick, unfinished, ...rest }: PressableProps) {
  function press(event: MouseEvent<HTMLButtonElement>) {
    // Unlike `disabled`, this leaves the focus where it is.
    if (rest['aria-disabled'] === true) return event.preventDefault();
    onClick?.(event);
    onPress?.();
  }
  return (
    <button
      type="button"
      {...(unfinished && { 'aria-disabled': true, 'data-unfinished': true })}
      {...rest}
      onClick={press}
    />
  );
}

/** One whose work only the cloud can do. */
export function CloudPressable({ disabled, ...rest }: PressableProps) {
  const { isOnline } = useNetworkStatus();
  return <Pressable {...rest} disabled={disabled || !isOnline} />;
}

const VARIANTS = {
  primary: styles.btnPrimary,
  secondary: styles.btnSecondary,
  outline: styles.btnOutline,
  ghost: styles.btnGhost,
  danger: styles.btnDanger,
  dangerSoft: styles.btnDangerSoft,
};
const SIZES = { sm: styles.btnSm, md: undefined, lg: styles.btnLg, next: styles.btnNext, chrome: styles.btnChrome };

export type ButtonVariant = keyof typeof VARIANTS;

export interface ButtonProps extends PressableProps {
  /** The label, unless children are given. */
  title?: string;
  variant?: ButtonVariant;
  /** `next` is the one big step of a screen, `chrome` an action in a page header. */
  size?: keyof typeof SIZES;
  loading?: boolean;
  fullWidth?: boolean;
  icon?: IconName | ReactElement;
  keyHint?: string;
  /** Only the cloud can do it, so without a network it is disabled. */
  needsNetwork?: boolean;
}

export function Button(props: ButtonProps) {
  const {
    title,
    children,
    variant = 'primary',
    size = 'md',
    loading,
    fullWidth,
    icon,
    keyHint,
    needsNetwork,
    ...rest
  } = props;
  const Press = needsNetwork ? CloudPressable : Pressable;
  return (
    <Press
      {...rest}
      {...(loading && { 'aria-busy': true, 'aria-disabled': true })}
      data-next={variant === 'primary' || undefined}
      className={cx(styles.btn, VARIANTS[variant], SIZES[size], fullWidth && styles.btnWide, rest.className)}
    >
      <span className={styles.content}>
        {typeof icon === 'string' ? <Icon name={icon} /> : icon}
        {children ?? title}
        {keyHint && <KeyHint>{keyHint}</KeyHint>}
      </span>
      {loading && <Spinner className={styles.busy} />}
    </Press>
  );
}

/** An action that reads as part of a sentence. */
export function LinkButton({ className, ...rest }: PressableProps) {
  return <Pressable {...rest} className={cx(styles.link, className)} />;
}
