import { type CSSProperties, type ReactNode, use } from 'react';
import { cx } from '../cx.ts';
import { useAsFooter } from './footers.ts';
import styles from './page.module.css';
import { PageHeader, type PageHeaderProps, PageMenuContext } from './page-header.tsx';
import { SaidOnce } from './said-once.tsx';
import { ScrollArea } from './scroll-area.tsx';

export interface ScreenWrapperProps {
  children?: ReactNode;
  scrollable?: boolean;
  onRefresh?: () => unknown;
  /** Stays at the bottom, above the floating bar. */
  footer?: ReactNode;
  className?: string;
  style?: CSSProperties;
}

/** The bare frame of a screen: it fills the room that it is given and keeps clear of the device's edges. */
export function ScreenWrapper({ children, scrollable, onRefresh, footer, className, style }: ScreenWrapperProps) {
  return (
    <div className={cx(styles.frame, className)} style={style}>
      <SaidOnce>
        {/* Always there: a page that scrolls on a phone only must not start anew when the phone is turned. */}
        <ScrollArea
          className={scrollable ? cx(!footer && styles.clearOfBar) : styles.still}
          onRefresh={scrollable ? onRefresh : undefined}
        >
          {children}
        </ScrollArea>
        {footer}
      </SaidOnce>
    </div>
  );
}

export interface PageProps extends PageHeaderProps, ScreenWrapperProps {
  maxWidth?: number;
}

/** A tablet has no room to leave beside a narrow column: there the workspace sets a least width. */
export const columnWidth = (maxWidth: number) =>
  ({ '--content-width': `max(${maxWidth}px, var(--least-width, 0px))` }) as CSSProperties;

/**
 * Looking something up, seeing how it goes: a header and a column that scroll together.
 * With `scrollable={false}` the children get the free height instead, as two panes need it.
 */
export function Page(props: PageProps) {
  const { children, scrollable = true, onRefresh, footer, maxWidth, className, style, ...header } = props;
  return (
    <ScreenWrapper
      scrollable={scrollable}
      onRefresh={onRefresh}
      className={className}
      style={maxWidth ? { ...columnWidth(maxWidth), ...style } : style}
      footer={footer && <StickyFooter>{footer}</StickyFooter>}
    >
      <div className={cx(styles.page, !scrollable && styles.filled)}>
        <PageHeader menu={use(PageMenuContext)} {...header} />
        <div className={styles.body}>{children}</div>
      </div>
    </ScreenWrapper>
  );
}

/** The next step at the thumb: buttons that share the width, or a `Total` and its button. */
export function StickyFooter({ children }: { children: ReactNode }) {
  useAsFooter();
  return (
    <div className={styles.footer} data-foot="line">
      {children}
    </div>
  );
}
