import { type ReactNode, useEffect, useState } from 'react';
import { keyValueStorage } from '#platform/storage.ts';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { useMinWidth } from '../hooks/use-responsive.ts';
import { EmptyState } from './empty-state.tsx';
import styles from './master-detail.module.css';
import { MasterDetailResizeHandle } from './resize-handle.tsx';
import { ScrollArea } from './scroll-area.tsx';
import {
  clampMasterShare,
  DEFAULT_MASTER_SHARE,
  DEFAULT_SPLIT_MIN,
  type FixedSplit,
  fixedColumns,
  isValidShare,
  MASTER_DETAIL_SPLIT_STORAGE_KEY,
  SPLIT_RESIZE_HIT_WIDTH,
  shareColumns,
} from './split-share.ts';

/** Whether a chosen record stands beside the list; if not, the screen shows it on a page or a sheet. */
export const useMasterDetailSplit = (splitMinWidth = DEFAULT_SPLIT_MIN): boolean => useMinWidth(splitMinWidth);

function storedShare(): number | undefined {
  const share = Number(keyValueStorage.getItem(MASTER_DETAIL_SPLIT_STORAGE_KEY));
  return isValidShare(share) ? share : undefined;
}

function storeShare(share: number): void {
  try {
    keyValueStorage.setItem(MASTER_DETAIL_SPLIT_STORAGE_KEY, String(share));
  } catch (error) {
    console.warn('[MasterDetail] The share of the panes was not saved', error);
  }
}

interface MasterDetailProps extends FixedSplit {
  master: ReactNode;
  detail?: ReactNode;
  emptyDetail?: ReactNode;
  hasSelection?: boolean;
  collapseWhenEmpty?: boolean;
  splitMinWidth?: number;
  /** With the divider, and the share that this device remembers; fixed widths count only without it. */
  resizable?: boolean;
  className?: string;
}

const NOTHING_CHOSEN = (
  <EmptyState
    icon="apps-outline"
    title="Select an item"
    description="Choose a row from the list to view details and actions here."
  />
);

/** A list, and on a wide window the chosen record beside it. */
export function MasterDetailShell(props: MasterDetailProps) {
  const { master, detail, emptyDetail, hasSelection, collapseWhenEmpty, masterShare, resizable = true } = props;
  const split = useMasterDetailSplit(props.splitMinWidth);
  const [ref, { width }] = useBoxSize();
  const [chosen, setChosen] = useState(storedShare);
  // Runs each time the screen is shown: the divider may have been moved on another one.
  useEffect(() => setChosen((last) => storedShare() ?? last), []);

  const share = clampMasterShare(chosen ?? (isValidShare(masterShare) ? masterShare : DEFAULT_MASTER_SHARE), width);
  const twoPanes = split && (hasSelection ? Boolean(detail) : !collapseWhenEmpty);
  const columns = resizable ? shareColumns(share, `${SPLIT_RESIZE_HIT_WIDTH}px`) : fixedColumns(props);

  return (
    <div
      ref={ref}
      className={cx(styles.shell, props.className)}
      style={twoPanes ? { gridTemplateColumns: columns } : undefined}
    >
      <div className={cx(styles.master, twoPanes && !resizable && styles.ruled)}>{master}</div>
      {twoPanes && resizable && (
        <MasterDetailResizeHandle
          share={share}
          splitWidth={width}
          onShareChange={setChosen}
          onShareCommit={storeShare}
        />
      )}
      {twoPanes && <div className={styles.detail}>{hasSelection ? detail : (emptyDetail ?? NOTHING_CHOSEN)}</div>}
    </div>
  );
}

interface PaneProps {
  /** Stays above what scrolls: a title, a search field, chips. */
  header?: ReactNode;
  children: ReactNode;
  /** A `StickyFooter`. */
  footer?: ReactNode;
  onRefresh?: () => unknown;
}

function Pane({ header, children, footer, onRefresh, look }: PaneProps & { look?: string }) {
  return (
    <>
      {header && <div className={styles.head}>{header}</div>}
      <ScrollArea onRefresh={onRefresh} className={styles.rest}>
        <div className={cx(styles.content, look)}>{children}</div>
      </ScrollArea>
      {footer}
    </>
  );
}

/** Its rows reach from edge to edge. */
export const ListPane = (props: PaneProps) => <Pane {...props} />;

export const DetailPane = (props: PaneProps) => <Pane {...props} look={styles.padded} />;
