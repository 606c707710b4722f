import {
  defaultRangeExtractor,
  observeElementRect,
  observeWindowOffset,
  observeWindowRect,
  type Range,
  type ReactVirtualizerOptions,
  useVirtualizer,
  windowScroll,
} from '@tanstack/react-virtual';
import { type Key, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';

const OVERSCAN_PX = 400;
const END_REACHED_ROWS = 8;

// The library has one set of observers for elements and one for the window, and types a list for either.
const ON_WINDOW = {
  getScrollElement: () => window,
  observeElementRect: observeWindowRect,
  observeElementOffset: observeWindowOffset,
  scrollToFn: windowScroll,
} as unknown as Partial<ReactVirtualizerOptions<HTMLElement, HTMLElement>>;

/**
 * When a window grows narrow, a pane may end to scroll and be as high as all its rows, before the list has found what
 * scrolls now. No more of it is seen than the window holds.
 */
const observeSeenRect: typeof observeElementRect = (virtualizer, report) =>
  observeElementRect(virtualizer, ({ width, height }) => report({ width, height: Math.min(height, innerHeight) }));

const allRows = (count: number): number[] => Array.from({ length: count }, (_, index) => index);

/** A list stands at its top while it is searched, and every letter draws all its rows anew: fewer are kept ready. */
const rowsToDraw = (range: Range): number[] =>
  defaultRangeExtractor(range.startIndex === 0 ? { ...range, overscan: Math.ceil(range.overscan / 3) } : range);

const withKept = (rows: number[], kept: number | undefined): number[] =>
  kept === undefined || kept < 0 || rows.includes(kept) ? rows : [...rows, kept].sort((a, b) => a - b);

function scrollParentOf(element: HTMLElement): HTMLElement {
  for (let parent = element.parentElement; parent && parent !== document.body; parent = parent.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return document.documentElement;
}

export interface VirtualRowsOptions {
  /** A guess; rows are measured as they are drawn. With `places`, all are as high as the last one that was measured. */
  rowHeight?: number;
  /** Called when the last rows come into view: the time to load more. */
  onEndReached?: () => void;
  /** Kept in view whenever it changes: the row that the keyboard is on. */
  scrollToIndex?: number;
  /** Stays drawn wherever the list is scrolled: the row in which somebody types. */
  keptIndex?: number;
  /** Up to so many, every row is in the page, where the browser's search and a screen reader find it. */
  drawAllUpTo?: number;
  /** The list places its rows itself, so that they can be drawn in any order. They need `position: absolute`. */
  places?: boolean;
}

/**
 * Says which rows to draw. They scroll with the nearest thing that scrolls (the page, a pane, a sheet),
 * so whatever stands above them scrolls away too. Each drawn row takes `data-index` and `measure` as its ref.
 */
export function useVirtualRows(count: number, options: VirtualRowsOptions, lastKey?: Key) {
  const { rowHeight = 64, onEndReached, scrollToIndex, keptIndex, drawAllUpTo = 40, places = false } = options;
  const [list, listRef] = useState<HTMLElement | null>(null);
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const [scrollMargin, setScrollMargin] = useState(0);
  const virtual = places || count > drawAllUpTo;
  const onWindow = scroller === document.documentElement;

  const [oneHeight, setOneHeight] = useState(rowHeight);
  const measurePlace = (_: HTMLElement, entry?: ResizeObserverEntry): number => {
    const height = entry?.borderBoxSize[0]?.blockSize;
    if (height) setOneHeight(height);
    return oneHeight;
  };

  const virtualizer = useVirtualizer<HTMLElement, HTMLElement>({
    count,
    enabled: virtual && scroller !== null,
    getScrollElement: () => scroller,
    initialOffset: () => scroller?.scrollTop ?? 0,
    estimateSize: () => (places ? oneHeight : rowHeight),
    ...(places && { measureElement: measurePlace }),
    overscan: Math.ceil(OVERSCAN_PX / rowHeight),
    rangeExtractor: (range) => (count > drawAllUpTo ? withKept(rowsToDraw(range), keptIndex) : allRows(count)),
    scrollMargin,
    useFlushSync: false,
    directDomUpdates: places,
    directDomUpdatesMode: 'position',
    observeElementRect: observeSeenRect,
    ...(onWindow && ON_WINDOW),
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: the heights that were worked out are another's
  useLayoutEffect(() => {
    if (places) virtualizer.measure();
  }, [places, oneHeight, virtualizer]);

  // After every drawing, since a banner may have appeared above or the layout changed with the window. Scrolling
  // changes neither, and would wait for the layout.
  useLayoutEffect(() => {
    if (!virtual || !list || (scroller && virtualizer.isScrolling)) return;
    const parent = scrollParentOf(list);
    const origin = parent === document.documentElement ? 0 : parent.getBoundingClientRect().top;
    const margin = list.getBoundingClientRect().top - origin + parent.scrollTop;
    setScroller(parent);
    if (Math.abs(margin - scrollMargin) > 2) setScrollMargin(margin);
  });

  const items = virtualizer.getVirtualItems();
  const first = items[0];
  const last = items.at(-1);
  /** Of the rows that are left out between the `at`th drawn row and the one before it. */
  const spaceBetween = (at: number): number => {
    const [before, row] = [items[at - 1], items[at]];
    return before && row && row.index > before.index + 1 ? row.start - before.end : 0;
  };

  // Effects run again when a hidden screen is shown; these two must not.
  const done = useRef<{ endAt?: string; revealed?: number }>({}).current;

  const reachEnd = useEffectEvent(() => onEndReached?.());
  const nearEnd = !virtual || (last !== undefined && last.index >= count - END_REACHED_ROWS);
  // Another filter may bring as many rows as the last one had: its end is a new one all the same.
  const endInView = nearEnd && count > 0 ? `${count} ${lastKey}` : undefined;
  useEffect(() => {
    if (endInView && done.endAt !== endInView) reachEnd();
    done.endAt = endInView;
  }, [endInView, done]);

  const reveal = useEffectEvent((index: number) => {
    if (virtual) virtualizer.scrollToIndex(index);
    else list?.querySelector(`[data-index="${index}"]`)?.scrollIntoView({ block: 'nearest' });
  });
  const ready = virtual ? scroller !== null : list !== null;
  useEffect(() => {
    if (!ready || done.revealed === scrollToIndex) return;
    done.revealed = scrollToIndex;
    if (scrollToIndex !== undefined && scrollToIndex >= 0) reveal(scrollToIndex);
  }, [ready, scrollToIndex, done]);

  return {
    listRef,
    placesRef: virtualizer.containerRef,
    isScrolling: virtualizer.isScrolling,
    indexes: virtual ? items.map((item) => item.index) : allRows(count),
    firstInView: (virtual && virtualizer.range?.startIndex) || 0,
    measure: virtual ? virtualizer.measureElement : undefined,
    spaceBetween,
    spaceBefore: first ? first.start - scrollMargin : 0,
    spaceAfter: virtual ? virtualizer.getTotalSize() - (last ? last.end - scrollMargin : 0) : 0,
  };
}
