/*
 * Shows a message whose tone picks the icon, the colours and how urgently a screen reader
 * announces it. It keeps no state: the close button only calls `onDismiss`, and the banner stays
 * until the caller stops rendering it.
 */
import type { ReactNode } from 'react';
import { cx } from '../cx.ts';
import styles from './banner.module.css';
import { Icon, type IconName } from './icon.tsx';
import { IconButton } from './icon-button.tsx';

export type BannerTone = 'info' | 'success' | 'warning' | 'danger';

/**
 * As a `Record` over the tones, this fails to compile when a new tone has no look. `info` adds no
 * class and keeps the base look.
 */
const LOOKS: Record<BannerTone, { icon: IconName; className?: string }> = {
  info: { icon: 'information-circle-outline' },
  success: { icon: 'checkmark-circle-outline', className: styles.bannerSuccess },
  warning: { icon: 'warning-outline', className: styles.bannerWarning },
  danger: { icon: 'alert-circle-outline', className: styles.bannerDanger },
};

export interface BannerProps {
  tone?: BannerTone;
  title?: string;
  children?: ReactNode;
  icon?: IconName;
  /** A small button at the end. */
  action?: ReactNode;
  /**
   * Without it there is no close button.
   */
  onDismiss?(): void;
  className?: string;
}

export function Banner({ tone = 'info', title, children, icon, action, onDismiss, className }: BannerProps) {
  const look = LOOKS[tone];
  // An `alert` interrupts what a screen reader is saying, while a `status` waits its turn, so only
  // `danger` gets the first.
  return (
    <div role={tone === 'danger' ? 'alert' : 'status'} className={cx(styles.banner, look.className, className)}>
      <div className={styles.message}>
        <Icon name={icon ?? look.icon} />
        <div className={styles.bannerText}>
          {title && <b>{title}</b>}
          {children}
        </div>
      </div>
      {action && <div className={styles.action}>{action}</div>}
      {onDismiss && (
        <IconButton icon="close" iconSize={16} label="Dismiss" className={styles.close} onPress={onDismiss} />
      )}
    </div>
  );
}
