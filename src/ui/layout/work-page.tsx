import { createContext, type ReactNode, use } from 'react';
import { IconButton } from '../controls/icon-button.tsx';
import { cx } from '../cx.ts';
import { useResponsive } from '../hooks/use-responsive.ts';
import { useModalDismissControls } from '../overlays/use-modal-dismiss-controls.ts';
import { useAsFooter } from './footers.ts';
import { ScreenWrapper } from './page.tsx';
import { PageHeader, type PageHeaderProps, PageMenuContext } from './page-header.tsx';
import { ScrollArea } from './scroll-area.tsx';
import styles from './work-page.module.css';

/** `close` is there while the panel covers the work. */
const Placement = createContext<{ close?: () => void; inLine?: boolean }>({});

interface WorkPageProps extends PageHeaderProps {
  /** Stays under the header while the work scrolls: tabs, chips. */
  top?: ReactNode;
  children: ReactNode;
  onRefresh?: () => unknown;
  /** A `Panel`. */
  panel: ReactNode;
  /** On a phone the panel covers the work while it is open… */
  panelOpen?: boolean;
  onPanelClose?: () => void;
  /** …or stands in line, before or after it, with its footer at the thumb. */
  follow?: 'before' | 'after';
}

/** The work, and beside it the panel with what it comes to and the next step. */
export function WorkPage({
  top,
  children,
  onRefresh,
  panel,
  panelOpen,
  onPanelClose,
  follow,
  ...header
}: WorkPageProps) {
  const { isMobile } = useResponsive();
  const covered = isMobile && !follow && panelOpen === true;
  const inLine = isMobile && follow !== undefined;
  useModalDismissControls({ visible: covered, onDismiss: () => onPanelClose?.() });
  return (
    <ScreenWrapper>
      <ScrollArea
        className={cx(
          styles.frame,
          isMobile && styles.phone,
          inLine && styles.inLine,
          follow === 'before' && styles.before,
        )}
        onRefresh={inLine ? onRefresh : undefined}
      >
        <div className={styles.top} inert={covered}>
          <PageHeader compact menu={use(PageMenuContext)} {...header} />
          {top}
        </div>
        <ScrollArea className={styles.work} onRefresh={inLine ? undefined : onRefresh} inert={covered}>
          {children}
        </ScrollArea>
        <div
          data-work-panel={covered ? 'covering' : undefined}
          className={cx(styles.side, covered && styles.covering)}
          hidden={isMobile && !inLine && !covered}
        >
          <Placement value={{ close: covered ? onPanelClose : undefined, inLine }}>{panel}</Placement>
        </div>
      </ScrollArea>
    </ScreenWrapper>
  );
}

interface PanelProps {
  title?: ReactNode;
  actions?: ReactNode;
  /** Stays under the title while the lines scroll: who it is for, `Steps`. */
  top?: ReactNode;
  children?: ReactNode;
  /** A `Total` and the next step. */
  footer?: ReactNode;
}

export function Panel({ title, actions, top, children, footer }: PanelProps) {
  const { close, inLine } = use(Placement);
  useAsFooter(Boolean(inLine && footer));
  return (
    <>
      <div className={styles.head}>
        {close && (
          <IconButton
            icon="arrow-back"
            label="Go back"
            iconSize={24}
            className={styles.back}
            onPress={close}
            autoFocus
          />
        )}
        {title && <h2 className={styles.title}>{title}</h2>}
        {actions}
      </div>
      {top && <div className={styles.fixed}>{top}</div>}
      <div className={styles.lines}>{children}</div>
      {footer && (
        <div className={styles.foot} data-foot={inLine ? 'line' : ''}>
          {footer}
        </div>
      )}
    </>
  );
}
