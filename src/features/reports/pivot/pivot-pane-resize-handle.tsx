/*
 * Draws the focusable separator that resizes the pivot field pane. The drag hook proposes widths,
 * the clamp fits them to the frame, and the parent holds the result and hands it back as
 * paneWidth.
 */
import {
  clampPivotPaneWidth,
  PIVOT_PANE_DEFAULT_WIDTH,
  PIVOT_PANE_MAX_WIDTH,
  PIVOT_PANE_MIN_WIDTH,
} from '#services/reports/library/pivot-layout.ts';
import { useResizeDrag } from '#ui/index.ts';
import styles from './pivot.module.css';

interface HandleProps {
  paneWidth: number;
  frameWidth: number;
  onPaneWidth(width: number): void;
}

export function PivotPaneResizeHandle({ paneWidth, frameWidth, onPaneWidth }: HandleProps) {
  // Serves both the moves and the settling, so the parent never receives an unclamped width from
  // here.
  const resize = (width: number) => onPaneWidth(clampPivotPaneWidth({ width, frameWidth }));
  const drag = useResizeDrag({
    value: paneWidth,
    initial: PIVOT_PANE_DEFAULT_WIDTH,
    perPixel: 1,
    perKey: 20,
    onMove: resize,
    onSettle: resize,
  });
  return (
    <hr
      {...drag}
      tabIndex={0}
      aria-orientation="vertical"
      aria-label="Resize field pane"
      aria-description="Drag to widen or narrow the field list"
      aria-valuemin={PIVOT_PANE_MIN_WIDTH}
      aria-valuemax={PIVOT_PANE_MAX_WIDTH}
      aria-valuenow={paneWidth}
      className={styles.handle}
    />
  );
}
