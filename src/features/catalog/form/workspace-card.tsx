/*
 * Provides the parts of a product workspace: a card that folds, a labelled settings row and a
 * small footer button. The card works by itself or under its owner's control, depending on whether
 * `expanded` is given. A press on the header computes the opposite of what is shown, stores it and
 * reports it.
 */
import { type CSSProperties, type ReactNode, useState } from 'react';
import { Button, Card, cx, Icon, type IconName, Pressable, Text, useReveal } from '#ui/index.ts';
import styles from './workspace-card.module.css';

interface ProductWorkspaceCardProps {
  title: string;
  icon?: IconName;
  /**
   * Read on the first render only; later changes have no effect, and `expanded` takes precedence
   * over it.
   */
  defaultExpanded?: boolean;
  /** With this the card only reports a press, and its owner decides. */
  expanded?: boolean;
  /**
   * Receives the state the press asks for, not the one still on screen.
   */
  onExpandedChange?(expanded: boolean): void;
  /** Stands inside the header's button, so it holds no control. */
  headerRight?: ReactNode;
  /**
   * Shown only while the card is open, like the body.
   */
  footer?: ReactNode;
  /** Takes all columns of a grid. */
  spanFull?: boolean;
  style?: CSSProperties;
  /**
   * Removed from the tree while the card is closed, so state held inside the children is lost on
   * folding; whatever must survive belongs to the owner.
   */
  children?: ReactNode;
}

export function ProductWorkspaceCard(props: ProductWorkspaceCardProps) {
  const { title, icon, headerRight, footer, spanFull, style, children } = props;
  const [own, setOwn] = useState(props.defaultExpanded ?? false);
  // An explicit false counts as controlled, which is why this tests for a missing value and not a
  // falsy one.
  const expanded = props.expanded ?? own;
  const card = useReveal<HTMLDivElement>(expanded);

  function flip(): void {
    // Flips what is shown, not `own`, so the two can't drift apart. Under an owner's control the
    // stored value is ignored for as long as `expanded` is given.
    setOwn(!expanded);
    props.onExpandedChange?.(!expanded);
  }

  return (
    <Card ref={card} padded={false} className={cx(styles.card, spanFull && styles.full)} style={style}>
      <Pressable
        className={styles.head}
        aria-expanded={expanded}
        aria-label={`${title}, ${expanded ? 'expanded' : 'collapsed'}`}
        onPress={flip}
      >
        {icon && <Icon name={icon} color="var(--neutral)" />}
        <Text weight="bold" className={styles.title}>
          {title}
        </Text>
        {headerRight}
        <Icon name={expanded ? 'chevron-up' : 'chevron-down'} size={18} color="var(--neutral)" />
      </Pressable>
      {expanded && <div className={styles.body}>{children}</div>}
      {expanded && footer && <div className={styles.footer}>{footer}</div>}
    </Card>
  );
}

interface SettingsRowProps {
  label: ReactNode;
  /**
   * Adds the class for the stacked layout; the order of label and content stays the same.
   */
  stacked?: boolean;
  style?: CSSProperties;
  children?: ReactNode;
}

export function SettingsRow({ label, stacked, style, children }: SettingsRowProps) {
  return (
    <div className={cx(styles.row, stacked && styles.stacked)} style={style}>
      <Text tone="neutral">{label}</Text>
      <div>{children}</div>
    </div>
  );
}

interface WorkspaceFooterButtonProps {
  label: string;
  onPress(): void;
  icon?: IconName;
  disabled?: boolean;
  loading?: boolean;
  variant?: 'default' | 'primary';
}

/**
 * The remaining props go straight to `Button`, but `label` has to be renamed to `title`. Any
 * variant other than 'primary', including none, becomes 'secondary'.
 */
export const WorkspaceFooterButton = ({ label, variant, ...button }: WorkspaceFooterButtonProps) => (
  <Button {...button} size="sm" title={label} variant={variant === 'primary' ? 'primary' : 'secondary'} />
);
