import { createContext, type ReactNode } from 'react';
import { IconButton } from '../controls/icon-button.tsx';
import { HelperText } from '../controls/text.tsx';
import { cx } from '../cx.ts';
import { useTabTitle } from '../hooks/use-tab-title.ts';
import styles from './page-header.module.css';

export interface PageHeaderProps {
  /** The group that the page belongs to, above its title. */
  eyebrow?: string;
  /** That of the page by default. Null: none. */
  title?: string | null;
  /** A line about the page; left out on a phone and in the largest text, unless `keepSubtitle`. */
  subtitle?: ReactNode;
  keepSubtitle?: boolean;
  onBack?: () => void;
  /** An avatar before the title; left out on a phone. */
  leading?: ReactNode;
  /** A search field or a segmented control: beside the title, on a phone under it. */
  toolbar?: ReactNode;
  actions?: ReactNode;
  /** The smaller title of a record, or of work beside a panel. */
  compact?: boolean;
}

/** Stands for a subtitle that is still being read, so that nothing moves when it comes. */
export const WORDS_TO_COME = '\u00a0';

/** From this many letters on, a phone sets the title smaller: a business's full name would take half the screen. */
const LONG_TITLE = 40;

/** Longer than any word of a language, so a name that may break anywhere. */
const ENDLESS_WORD = /\S{24}/;

/** The navigation's own button, which stands before a page's title where the page has no way back. */
export const PageMenuContext = createContext<ReactNode>(null);

export function PageHeader(props: PageHeaderProps & { menu?: ReactNode }) {
  const { menu, eyebrow, subtitle, keepSubtitle, onBack, leading, toolbar, actions, compact } = props;
  const title = useTabTitle(props.title);
  if (!title && !onBack && !toolbar && !actions) return null;
  return (
    <div className={cx(styles.header, compact && styles.compact)}>
      {onBack && (
        <div className={styles.back}>
          <IconButton icon="arrow-back" label="Go back" iconSize={24} onPress={onBack} />
        </div>
      )}
      {title && menu}
      {leading && <div className="wide-only">{leading}</div>}
      {title && (
        <div className={cx(styles.text, ENDLESS_WORD.test(`${eyebrow} ${title}`) && styles.endless)}>
          {eyebrow && <p className="eyebrow">{eyebrow}</p>}
          <h1 className={cx(styles.title, title.length >= LONG_TITLE && styles.long)}>{title}</h1>
          {subtitle &&
            (keepSubtitle ? (
              <p className={styles.about}>{subtitle}</p>
            ) : (
              <HelperText as="p" className={cx(styles.about, 'wide-only')}>
                {subtitle}
              </HelperText>
            ))}
        </div>
      )}
      {toolbar && <div className={styles.toolbar}>{toolbar}</div>}
      {actions && (
        <div className={styles.actions} data-actions>
          {actions}
        </div>
      )}
    </div>
  );
}
