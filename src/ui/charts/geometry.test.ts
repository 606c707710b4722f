import { expect, test } from 'vitest';
import { shadeHex } from '../offered.ts';
import { buildPieCells } from './cells.ts';
import { chartColorAt, getDomainTokens, getReportAccent, withAlpha } from './colors.ts';
import {
  createChartLayout,
  formatChartTick,
  maxChartValue,
  timeSeriesMarkerIndexes,
  xForBar,
  yForValue,
  yTicks,
} from './scales.ts';
import { donutSlicePath, pieSliceGeometry, squarifyTreemap, stackedBarSegments } from './shapes.ts';
import { chartAxisLeftPadding, fitDonutCenter, resolveReportChartDensity } from './sizing.ts';

const shares = (...values: number[]) => values.map((value, index) => ({ id: `${index}`, label: `${index}`, value }));

test.for([
  [3, 99_999, 'cents', 'compact'],
  [4, 99_999, 'cents', 'comfortable'],
  [3, 100_000, 'cents', 'comfortable'],
  [1, 500_000, 'cents', 'spacious'],
  [9, 1, 'cents', 'spacious'],
  [3, 19, 'count', 'compact'],
  [3, 80, 'count', 'spacious'],
] as const)('%i points up to %i %s are %s', ([seriesCount, maxValue, unit, density]) => {
  expect(resolveReportChartDensity({ seriesCount, maxValue, unit })).toBe(density);
});

test('ticks are short, and the axis makes room for them', () => {
  const ticks = yTicks(1_250_000);
  expect(ticks.map((tick) => formatChartTick(tick))).toEqual(['0', '3.1k', '6.3k', '9.4k', '12.5k']);
  expect(chartAxisLeftPadding(ticks, 'cents', formatChartTick)).toBe(49);
  expect([250, -250, -20, 99_995_000].map((cents) => formatChartTick(cents))).toEqual(['3', '-3', '0', '1000k']);
  expect(formatChartTick(-2.5, 'count')).toBe('-2');
});

test("a long amount widens the donut's hole, then gets smaller", () => {
  const sized = (centerValue: string) =>
    fitDonutCenter({ plotSize: 248, density: 'comfortable', centerTitle: 'Net sales', centerValue });
  expect(sized('₵1,250.00')).toMatchObject({ valueFontSize: 20, innerRadius: 72.5, pad: 8 });
  expect(sized('₵123,456.78')).toMatchObject({ valueFontSize: 16, innerRadius: 70 });
});

test('nothing and less than nothing lie on the baseline', () => {
  const layout = createChartLayout({ width: 155 });
  expect(maxChartValue([0, -5])).toBe(100);
  expect(yForValue({ value: -5, maxValue: 100, layout })).toBe(120);
  expect(xForBar({ index: 0, count: 0, layout })).toMatchObject({ width: 0, step: 0 });
  const stack = stackedBarSegments({ segments: shares(5, -1, 5), index: 0, count: 1, maxTotal: 10, layout });
  expect(stack.map(({ y, height }) => [y, height])).toEqual([
    [65, 55],
    [65, 0],
    [10, 55],
  ]);
  expect(buildPieCells(shares(30, 0, -5), String, 'light').map((cell) => cell.shareLabel)).toEqual([
    '100%',
    '0%',
    '0%',
  ]);
});

test('only a sparse line has markers, besides the chosen point', () => {
  expect(timeSeriesMarkerIndexes([0, 4, 0, 2], 2)).toEqual([1, 2, 3]);
  expect(timeSeriesMarkerIndexes([1, 1, 1, 1], 9)).toEqual([]);
});

test('a single slice is drawn as two half rings', () => {
  const [slice] = pieSliceGeometry(shares(0, 7));
  expect(donutSlicePath({ ...slice!, cx: 50, cy: 50, innerRadius: 20, outerRadius: 40 }).match(/Z/g)).toHaveLength(2);
});

test('a treemap keeps its order and its tiles near square', () => {
  const sizes = squarifyTreemap(shares(6, 6, 4, 3, 2, 2, 1), 6, 4).map(
    (tile) => `${tile.width.toFixed(1)}x${tile.height.toFixed(1)}`,
  );
  expect(sizes.join(' ')).toBe('3.0x2.0 3.0x2.0 1.7x2.3 1.3x2.3 1.2x1.7 1.2x1.7 0.6x1.7');
});

test('colours wrap, fall back and shade', () => {
  expect([-1, 12, -10].map((index) => chartColorAt(index, 'light'))).toEqual(['#65A30D', '#0D9488', '#7C3AED']);
  expect(getDomainTokens('unheard of', 'light').soft).toBe('rgba(124, 58, 237, 0.12)');
  expect(getReportAccent('unheard of', 'staff', 'dark')).toBe('#60A5FA');
  expect([shadeHex('#7C3AED', 0.72), withAlpha('#abc', 0.5)]).toEqual(['#592aab', '#abc']);
});
