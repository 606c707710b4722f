/*
 * Lays out one part of a product tab as an optional banner above a titled section, with a small
 * button in the section's action slot when `cta` is given. Apart from the label and variant, the
 * button receives the fields of `cta` unchanged.
 */
import type { CSSProperties, ReactNode } from 'react';
import { Banner, Button, cx, type IconName, Section, Stack } from '#ui/index.ts';
import styles from './units.module.css';

interface CallToAction {
  label: string;
  icon?: IconName;
  onPress(): void;
  disabled?: boolean;
  /** A locked one can still be pressed, to be told why. */
  variant?: 'primary' | 'soft' | 'locked';
}

interface ProductTabSectionProps {
  title: string;
  hint?: string;
  banner?: string;
  cta?: CallToAction;
  children: ReactNode;
  style?: CSSProperties;
}

/**
 * `soft` and `locked` both become the button's secondary variant and differ by class alone.
 * `locked` does not set `disabled`, which arrives separately through `button`.
 */
function Pill({ label, variant = 'primary', ...button }: CallToAction) {
  const look = cx(styles.pill, variant === 'soft' && styles.soft, variant === 'locked' && styles.locked);
  return (
    <Button
      {...button}
      size="sm"
      title={label}
      variant={variant === 'primary' ? 'primary' : 'secondary'}
      className={look}
    />
  );
}

export function ProductTabSection({ title, hint, banner, cta, children, style }: ProductTabSectionProps) {
  return (
    <Stack style={style}>
      {banner && <Banner>{banner}</Banner>}
      <Section title={title} hint={hint} action={cta && <Pill {...cta} />}>
        {children}
      </Section>
    </Stack>
  );
}
