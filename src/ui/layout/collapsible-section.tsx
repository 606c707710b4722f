/*
 * Draws a titled section whose head is a button that folds and unfolds the content below it. A
 * press flips one flag, which drives the styles, the ARIA state and `inert`; a second flag
 * remembers that the section has been open. The element around the content is there from the
 * start, so the head's `aria-controls` has a target even before the first opening, and `inert`
 * keeps focus and clicks out of it while it is closed.
 */
import { type ReactNode, useId, useState } from 'react';
import { StatusBadge } from '../controls/badge.tsx';
import { Pressable } from '../controls/button.tsx';
import { Icon, type IconName } from '../controls/icon.tsx';
import { Text } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import { useReveal } from '../hooks/use-reveal.ts';
import { type Tone, toneInk } from '../theme/tones.ts';
import styles from './collapsible-section.module.css';

interface CollapsibleSectionProps {
  title: string;
  subtitle?: string;
  /**
   * Only undefined leaves the badge out: a count of 0 is shown as "0".
   */
  badge?: string | number;
  badgeTone?: Tone;
  icon?: IconName;
  iconTone?: Tone;
  /**
   * Counts for the first render only; changing it later neither opens nor closes the section.
   */
  defaultExpanded?: boolean;
  children: ReactNode;
}

/** The content is drawn when it is first opened. What is typed inside is kept while it is closed again. */
export function CollapsibleSection(props: CollapsibleSectionProps) {
  const { title, subtitle, badge, badgeTone = 'primary', icon, iconTone = 'primary', children } = props;
  const [expanded, setExpanded] = useState(props.defaultExpanded ?? false);
  const [isDrawn, setIsDrawn] = useState(expanded);
  // Set while rendering, so React renders again at once and the content comes with the opening,
  // not after it. The check for `isDrawn` ends the loop, and nothing sets it back to false.
  if (expanded && !isDrawn) setIsDrawn(true);
  const id = useId();
  const section = useReveal<HTMLDivElement>(expanded);
  return (
    <div ref={section} className={cx(styles.section, expanded && styles.expanded)}>
      <Pressable
        className={styles.head}
        aria-expanded={expanded}
        aria-controls={id}
        onPress={() => setExpanded(!expanded)}
      >
        {icon && (
          <span className={styles.tile} style={{ color: toneInk(iconTone) }}>
            <Icon name={icon} />
          </span>
        )}
        <span className={styles.text}>
          <Text weight="semiBold">{title}</Text>
          {subtitle && (
            <Text variant="sm" tone="neutral">
              {subtitle}
            </Text>
          )}
        </span>
        {badge !== undefined && <StatusBadge label={String(badge)} tone={badgeTone} />}
        <Icon name="chevron-down" className={styles.chevron} />
      </Pressable>
      <div id={id} className={styles.fold} inert={!expanded}>
        <div>
          <div className={styles.content}>{isDrawn && children}</div>
        </div>
      </div>
    </div>
  );
}
