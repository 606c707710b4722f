/*
 * Draws the cells with a positive value as a ring of slices, with words in its hole and a legend
 * beside the same data. The measured box of the ring sets the plot size, `fitDonutCenter` turns
 * that and the centre words into radii and font sizes, and `pieSliceGeometry` and `donutSlicePath`
 * turn the values into paths. The caller holds the selection: a press on a slice or a legend row
 * only reports an id, and the ring changes when `selectedId` comes back.
 */
import { clamp } from '#lib/values.ts';
import { Pressable } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { useBoxSize } from '../hooks/use-box-size.ts';
import { type PieCell, spokenCell } from './cells.ts';
import { ChartEmpty } from './chart-canvas.tsx';
import styles from './charts.module.css';
import { CHART_HIT_TARGET } from './scales.ts';
import { donutSlicePath, pieSliceGeometry } from './shapes.ts';
import { fitDonutCenter, reportPiePlotHeight, resolveReportChartDensity } from './sizing.ts';

export interface PieChartProps {
  cells: readonly PieCell[];
  selectedId?: string | null;
  onSlicePress?(id: string): void;
  emptyLabel?: string;
  height?: number;
  fill?: boolean;
  centerTitle?: string;
  centerValue?: string;
}

const SLICE_GAP = 0.035;
const MAX_PLOT_PX = 320;

/**
 * The hole is fitted to one value text, yet shows both of these for a slice, so the one with more
 * characters is measured. With `8%` and `₵1,250.00` that is the second.
 */
const longerOf = ({ shareLabel, formattedValue }: PieCell) =>
  shareLabel.length > formattedValue.length ? shareLabel : formattedValue;

/** The legend says all that the ring does, so it is what the keyboard and a screen reader get. */
export function PieChart(props: PieChartProps) {
  const { cells, selectedId, onSlicePress, fill, emptyLabel = 'No cashier sales for this period' } = props;
  // Stays above the return for an empty chart, since React needs the same hooks in the same order
  // at each render.
  const [hostRef, host] = useBoxSize();
  const drawn = cells.filter(({ value }) => value > 0);
  const selected = drawn.find(({ id }) => id === selectedId);
  // An id that matches no drawn cell, such as one whose value is zero, counts as no selection, and
  // the first drawn cell takes its place. Nothing is left to focus on only when no cell is drawn.
  const focused = selected ?? drawn[0];
  if (!focused) return <ChartEmpty label={emptyLabel} />;

  const maxValue = Math.max(...drawn.map(({ value }) => value));
  const density = resolveReportChartDensity({ seriesCount: cells.length, maxValue });
  const plotHeight = props.height ?? reportPiePlotHeight(density);
  // The ring is round, so the shorter side decides: a host of 500 by 248 gives 248, one of 500 by
  // 400 gives 320.
  const plotSize = clamp(Math.min(host.width, host.height), 0, MAX_PLOT_PX);
  // A total shows only while nothing is selected. An empty `centerValue` counts as none.
  const showsTotal = !selected && props.centerValue;
  const { centerTitle, centerValue } = showsTotal
    ? props
    : { centerTitle: focused.label, centerValue: longerOf(focused) };
  const { outerRadius, innerRadius, valueFontSize, titleFontSize, pad } = fitDonutCenter({
    plotSize,
    density,
    centerTitle,
    centerValue,
  });

  return (
    <div className={cx(styles.pie, fill && styles.grows)}>
      <div
        ref={hostRef}
        className={cx(styles.ring, fill && styles.grows)}
        style={fill ? { minHeight: 120 } : { height: plotHeight }}
      >
        <svg aria-hidden="true" width={plotSize} height={plotSize}>
          {pieSliceGeometry(drawn).map(({ id, startAngle, endAngle }, index) => {
            // Half of the gap comes off each end, and the gap takes at most a fifth of the slice,
            // so that a thin one does not vanish: 0.1 radians lose 0.02 in all, a quarter turn
            // loses 0.035. A sole slice keeps its full turn, which `donutSlicePath` needs to close
            // the ring.
            const inset = drawn.length > 1 ? Math.min(SLICE_GAP, (endAngle - startAngle) / 5) / 2 : 0;
            // The chosen slice reaches 4 px further out. The outer radius is at most 0.42 of the
            // plot, which leaves room for that: at 248 px, 104.16 + 4 is still under 124.
            const d = donutSlicePath({
              cx: plotSize / 2,
              cy: plotSize / 2,
              innerRadius,
              outerRadius: outerRadius + (id === selectedId ? 4 : 0),
              startAngle: startAngle + inset,
              endAngle: endAngle - inset,
            });
            // `pieSliceGeometry` drops what is not above zero, which `drawn` has already lost, so
            // its indexes are those of `drawn`.
            return (
              // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard presses the slice's row in the legend
              <path
                key={id}
                d={d}
                fill={drawn[index]?.fill}
                cursor={onSlicePress && 'pointer'}
                onClick={() => onSlicePress?.(id)}
              />
            );
          })}
        </svg>
        <p className={styles.center} style={{ width: 2 * innerRadius, paddingInline: pad, fontSize: titleFontSize }}>
          {showsTotal && <span className="clip muted">{centerTitle}</span>}
          <b style={{ fontSize: valueFontSize }}>{showsTotal ? centerValue : focused.shareLabel}</b>
          {!showsTotal && (
            <>
              <span className="clip">{focused.label}</span>
              <span className="muted">{focused.formattedValue}</span>
            </>
          )}
        </p>
      </div>
      <ul className={styles.legend}>
        {drawn.map((cell) => {
          const content = (
            <>
              <i className={styles.swatch} style={{ background: cell.fill }} />
              <span>{cell.label}</span>
              <span className="sr">{cell.formattedValue}</span>
              <b className="num">{cell.shareLabel}</b>
            </>
          );
          // On the button, `aria-label` replaces the content as the spoken name; the plain row is
          // read by its content.
          return (
            <li key={cell.id} data-selected={cell === selected || undefined}>
              {onSlicePress ? (
                <Pressable
                  aria-label={spokenCell(cell)}
                  aria-pressed={cell === selected}
                  style={{ minHeight: CHART_HIT_TARGET }}
                  onPress={() => onSlicePress(cell.id)}
                >
                  {content}
                </Pressable>
              ) : (
                <div>{content}</div>
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );
}
