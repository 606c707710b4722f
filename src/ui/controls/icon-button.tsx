/*
 * Draws a button whose only required content is an icon, and builds on it a close button for
 * dialogs. Props not used here pass on to the pressable, which is the cloud kind when the action
 * needs the network.
 */
import { use } from 'react';
import { cx } from '../cx.ts';
import { CloseModal } from '../overlays/close-modal.ts';
import { CloudPressable, Pressable, type PressableProps } from './button.tsx';
import { Icon, type IconName } from './icon.tsx';
import styles from './icon-button.module.css';
import { Spinner } from './progress.tsx';

const VARIANTS = {
  plain: undefined,
  framed: styles.iconBtnFramed,
  close: styles.iconBtnClose,
  danger: styles.iconBtnDanger,
};

export interface IconButtonProps extends PressableProps {
  icon: IconName;
  /** What a screen reader says in place of the picture. */
  label: string;
  variant?: keyof typeof VARIANTS;
  iconSize?: number;
  /** For a button that stays switched on. */
  pressed?: boolean;
  loading?: boolean;
  needsNetwork?: boolean;
}

export function IconButton(props: IconButtonProps) {
  const {
    icon,
    label,
    variant = 'plain',
    iconSize,
    pressed,
    loading,
    needsNetwork,
    className,
    children,
    ...rest
  } = props;
  // Chosen per render: if `needsNetwork` changes while the button is mounted, React sees another
  // component and mounts the button anew.
  const Press = needsNetwork ? CloudPressable : Pressable;
  // Order matters: a caller may override `aria-pressed`, but not the busy state while loading, nor
  // the label.
  return (
    <Press
      aria-pressed={pressed}
      {...rest}
      {...(loading && { 'aria-busy': true, 'aria-disabled': true })}
      aria-label={label}
      className={cx(styles.iconBtn, VARIANTS[variant], className)}
    >
      {loading ? <Spinner /> : <Icon name={icon} size={iconSize} />}
      {children}
    </Press>
  );
}

/** Closes the modal it stands in, unless it is given an `onPress`. */
export function ModalCloseButton(props: Partial<IconButtonProps>) {
  const close = use(CloseModal);
  // The spread comes last, so a caller can replace any of these defaults; an `onPress` passed as
  // undefined also displaces `close`.
  return <IconButton icon="close" label="Close dialog" variant="close" iconSize={24} onPress={close} {...props} />;
}
