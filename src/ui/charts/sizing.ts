// How much room a chart and its words need.
import { clamp, sumBy } from '#lib/values.ts';
import { CHART_PADDING, type ChartUnit } from './scales.ts';

export type ChartDensity = 'compact' | 'comfortable' | 'spacious';

export const COMPACT_MONEY_CENTS = 100_000;
export const SPACIOUS_MONEY_CENTS = 500_000;

/**
 * Few series and small values must come together for `compact`, while either many series or a
 * large value is enough for `spacious`. In cents, two series up to 90,000 are compact, four are
 * comfortable and nine are spacious.
 */
export function resolveReportChartDensity(chart: {
  seriesCount: number;
  maxValue: number;
  unit?: ChartUnit;
}): ChartDensity {
  const { seriesCount, maxValue, unit = 'cents' } = chart;
  const [smallBelow, largeFrom] = unit === 'cents' ? [COMPACT_MONEY_CENTS, SPACIOUS_MONEY_CENTS] : [20, 80];
  if (seriesCount <= 3 && maxValue < smallBelow) return 'compact';
  return seriesCount >= 9 || maxValue >= largeFrom ? 'spacious' : 'comfortable';
}

/**
 * Heights are in pixels. `outerShare` is a share of the plot size, `innerShare` a share of the
 * outer radius.
 */
const SIZES = {
  compact: { cartesian: 168, pie: 220, outerShare: 0.4, innerShare: 0.52 },
  comfortable: { cartesian: 200, pie: 248, outerShare: 0.42, innerShare: 0.58 },
  spacious: { cartesian: 232, pie: 268, outerShare: 0.42, innerShare: 0.64 },
};

export const reportCartesianPlotHeight = (density: ChartDensity): number => SIZES[density].cartesian;

export const reportPiePlotHeight = (density: ChartDensity): number => SIZES[density].pie;

/**
 * Width of a character as a share of the font size.
 */
function widthFactor(character: string): number {
  if ('.,: '.includes(character)) return 0.36;
  return '₵$€£'.includes(character) ? 0.9 : 0.64;
}

/** Errs on the wide side. */
export const estimateLabelWidth = (text: string, fontSize: number): number =>
  Math.ceil(sumBy([...text], widthFactor) * Math.max(0, fontSize) * 1.18);

/**
 * Labels are measured at a font size of 10, with 14 px to spare: `120.5k` takes 43 + 14 = 57,
 * while `1.2k` takes 41 and so leaves the default of 45.
 */
export function chartAxisLeftPadding(
  ticks: readonly number[],
  unit: ChartUnit,
  format: (value: number, unit: ChartUnit) => string,
  minimum: number = CHART_PADDING.left,
): number {
  return Math.max(minimum, ...ticks.map((tick) => estimateLabelWidth(format(tick, unit), 10) + 14));
}

const TITLE_FONT_SIZE = 14;

interface Donut {
  plotSize: number;
  density: ChartDensity;
  centerTitle?: string;
  centerValue?: string;
}

/** The hole widens for its text as far as the ring can spare; then the text gets smaller. */
export function fitDonutCenter({ plotSize, density, centerTitle = '', centerValue = '' }: Donut) {
  const { outerShare, innerShare } = SIZES[density];
  const outerRadius = Math.max(0, plotSize) * outerShare;

  function at(valueFontSize: number) {
    const pad = valueFontSize === 20 ? 8 : 6;
    const text = Math.max(
      estimateLabelWidth(centerValue, valueFontSize),
      estimateLabelWidth(centerTitle, TITLE_FONT_SIZE),
    );
    const needed = text + 2 * pad;
    // The hole is at least as wide as the density asks, and at most 0.8 of the outer radius, so
    // that a ring remains. When that limit cuts into `needed`, `fits` turns false, with half a
    // pixel of tolerance.
    const innerRadius = clamp(needed / 2, outerRadius * innerShare, outerRadius * 0.8);
    const fit = { outerRadius, innerRadius, valueFontSize, titleFontSize: TITLE_FONT_SIZE, pad };
    return { fit, fits: 2 * innerRadius + 0.5 >= needed };
  }

  // The largest size that fits wins, and 14 is taken whether it fits or not. In a comfortable plot
  // of 248 px the hole's radius may go from 60.4 to 83.3; `₵1,250.00` at 20 needs 129 + 16 = 145
  // px, so it gets 72.5.
  return ([at(20), at(16)].find(({ fits }) => fits) ?? at(14)).fit;
}
