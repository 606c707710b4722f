import {
  type CSSProperties,
  type ReactNode,
  type RefObject,
  startTransition,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { afterFrame } from '#lib/async.ts';
import { keyValueStorage } from '#platform/storage.ts';
import { ModalCloseButton } from '../controls/icon-button.tsx';
import { cx } from '../cx.ts';
import { confirmClose } from '../forms/confirm-leave.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { useMinWidth } from '../hooks/use-responsive.ts';
import { useModalDismissControls } from '../overlays/use-modal-dismiss-controls.ts';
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

export interface FirstRecord<Item = unknown> {
  /** Of the list, once that has come. */
  first?: Item;
  /** Opens it, or with nothing closes it. It must neither take the focus nor save anything. */
  openFirst?(item: Item | undefined): void;
}

/**
 * Where the detail stands beside the list, half the page would be empty: the first record opens by itself, once, as soon
 * as the list is in view. Until somebody has used the page, which they tell by `onUse`, it closes again when the detail
 * loses its place.
 */
export function useOpenFirst<Item>(isSplit: boolean, hasSelection: boolean, record: FirstRecord<Item>) {
  const { first, openFirst } = record;
  const [isDone, setDone] = useState(false);
  const isUnused = useRef(false);
  const open = useEffectEvent((item?: Item) => openFirst?.(item));
  if (!isDone && isSplit && hasSelection) setDone(true);
  const isOpening = !isDone && isSplit && !hasSelection && Boolean(first && openFirst);

  const openIt = useEffectEvent(() => {
    isUnused.current = true;
    startTransition(() => {
      setDone(true);
      open(first);
    });
  });
  useEffect(() => {
    if (!isOpening) return;
    let isAwaited = true;
    afterFrame(() => {
      if (isAwaited) openIt();
      isAwaited = false;
    });
    return () => {
      isAwaited = false;
    };
  }, [isOpening]);

  useLayoutEffect(() => {
    if (isSplit || !isUnused.current) return;
    isUnused.current = false;
    setDone(false);
    open();
  }, [isSplit]);

  const onUse = useCallback(() => {
    isUnused.current = false;
  }, []);
  return {
    /** The list shows, and its first record comes a moment later: the room beside it stays as it is until then. */
    isOpening,
    onUse,
  };
}

/** Lets Escape, Back and `close` end the cover, and gives the focus back to the row that opened it. */
function useCover(pane: RefObject<HTMLElement | null>, isCovering: boolean, onClose?: () => void): () => void {
  const close = () => void confirmClose(pane.current, () => onClose?.());
  useModalDismissControls({ visible: isCovering, onDismiss: close });
  useLayoutEffect(() => {
    const opener = document.activeElement;
    if (!isCovering || !(opener instanceof HTMLElement) || pane.current?.contains(opener)) return;
    // A stray Enter must not press the row again.
    pane.current?.focus({ preventScroll: true });
    return () =>
      queueMicrotask(() => {
        if (document.activeElement === document.body) opener.focus({ preventScroll: true });
      });
  }, [pane, isCovering]);
  return close;
}

interface MasterDetailProps<Item> extends FixedSplit, FirstRecord<Item> {
  master: ReactNode;
  detail?: ReactNode;
  emptyDetail?: ReactNode;
  hasSelection?: boolean;
  collapseWhenEmpty?: boolean;
  /**
   * Has the detail cover the page on a narrow window, until this closes it. It stays the same one, so a turn of the
   * phone loses nothing typed.
   */
  onClose?(): void;
  /** Over the detail while it covers, beside a cross; for one without a heading and a way back of its own. */
  coverTitle?: string;
  /** On a narrow window the list scrolls with the page. */
  inLine?: boolean;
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
export function MasterDetailShell<Item>(props: MasterDetailProps<Item>) {
  const { master, detail, emptyDetail, hasSelection = false, collapseWhenEmpty, masterShare, resizable = true } = props;
  const { coverTitle } = props;
  const split = useMasterDetailSplit(props.splitMinWidth);
  const { isOpening, onUse } = useOpenFirst(split, hasSelection, props);
  const [ref, { width }] = useBoxSize();
  const [chosen, setChosen] = useState(storedShare);
  // Runs each time the screen is shown: the divider may have been moved on another one.
  useEffect(() => setChosen((last) => storedShare() ?? last), []);

  const share = clampMasterShare(chosen ?? (isValidShare(masterShare) ? masterShare : DEFAULT_MASTER_SHARE), width);
  const twoPanes = split && (hasSelection ? Boolean(detail) : isOpening || !collapseWhenEmpty);
  const hasChoice = !props.openFirst || Boolean(props.first);
  const covering = !split && Boolean(props.onClose) && hasSelection && Boolean(detail);
  const pane = useRef<HTMLDivElement>(null);
  const close = useCover(pane, covering, props.onClose);
  const [hadRecord, setHadRecord] = useState(false);
  if (!hadRecord && (hasSelection || props.first)) setHadRecord(true);
  const columns = resizable ? shareColumns(share, `${SPLIT_RESIZE_HIT_WIDTH}px`) : fixedColumns(props);

  return (
    <div
      ref={ref}
      onClickCapture={onUse}
      onInputCapture={onUse}
      className={cx(
        styles.shell,
        twoPanes && styles.split,
        !hadRecord && styles.unopened,
        !split && props.inLine && styles.inLine,
        props.className,
      )}
      style={{ '--columns': columns } as CSSProperties}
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
      {(twoPanes || covering) && (
        <div
          ref={pane}
          data-record
          className={cx(styles.detail, covering && styles.covering)}
          {...(covering && { 'data-covering': true, tabIndex: -1 })}
          {...(covering && coverTitle && { role: 'dialog', 'aria-modal': true, 'aria-label': coverTitle })}
        >
          {covering && coverTitle && (
            <div className={styles.coverHead}>
              <h2>{coverTitle}</h2>
              <ModalCloseButton onPress={close} />
            </div>
          )}
          {hasSelection ? detail : hasChoice && !isOpening && (emptyDetail ?? NOTHING_CHOSEN)}
        </div>
      )}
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
