import { Children, type CSSProperties, type ReactNode, type Ref } from 'react';
import { Pressable } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import styles from './card.module.css';

interface CardProps {
  /** Of a card that is no button. */
  ref?: Ref<HTMLDivElement>;
  children: ReactNode;
  selected?: boolean;
  padded?: boolean;
  /** Makes the whole card one button, which can then hold no other control. */
  onPress?: () => void;
  accessibilityLabel?: string;
  className?: string;
  style?: CSSProperties;
}

export function Card({ ref, selected, padded = true, onPress, accessibilityLabel, className, ...rest }: CardProps) {
  const look = cx(styles.card, selected && styles.selected, !padded && styles.flush, className);
  if (!onPress) return <div {...rest} ref={ref} className={look} />;
  return (
    <Pressable {...rest} className={look} aria-pressed={selected} aria-label={accessibilityLabel} onPress={onPress} />
  );
}

interface InsetCardProps extends Pick<CardProps, 'children' | 'padded' | 'className' | 'style'> {
  header?: ReactNode;
  footer?: ReactNode;
  /** From 768 px the children stand side by side. */
  split?: boolean;
}

/** A card with a rule between its children. */
export function ResponsiveInsetCard({ children, header, footer, split, padded, className, style }: InsetCardProps) {
  return (
    <div className={cx(styles.card, styles.flush, styles.inset, padded && styles.padded, className)} style={style}>
      {header && <div className={styles.header}>{header}</div>}
      <div className={cx(split && styles.split)}>
        {Children.map(children, (child) => child !== null && <div className={styles.cell}>{child}</div>)}
      </div>
      {footer && <div className={styles.footer}>{footer}</div>}
    </div>
  );
}
