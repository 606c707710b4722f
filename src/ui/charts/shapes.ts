/*
 * Turns values into geometry: SVG path strings for lines, areas, bars and ring slices, and boxes
 * for stacked bars and treemap tiles. The functions keep no state. Lines, areas and stacks take
 * their places from the scale helpers, so they agree on one baseline. A ring takes two steps, as
 * `pieSliceGeometry` gives the angles that `donutSlicePath` then draws. Pies and treemaps drop
 * values that are not positive, while a stack keeps them with no height.
 */
import { clamp, sumBy } from '#lib/values.ts';
import { baselineOf, type ChartLayout, type Place, xForBar, xForLine, yForValue } from './scales.ts';

export interface Share {
  id: string;
  value: number;
}

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type Tile = Share & Box;

export const linePath = (values: readonly number[], layout: ChartLayout, maxValue: number): string =>
  values
    .map((value, index) => {
      const x = xForLine({ index, count: values.length, layout });
      return `${index === 0 ? 'M' : 'L'} ${x} ${yForValue({ value, maxValue, layout })}`;
    })
    .join(' ');

/**
 * Follows the line, drops to the baseline under the last point and runs back under the first,
 * where `Z` closes it. Without points there is no `M` to start from, so the path is empty.
 */
export function areaPath(values: readonly number[], layout: ChartLayout, maxValue: number): string {
  const count = values.length;
  if (count === 0) return '';
  const under = (index: number) => `L ${xForLine({ index, count, layout })} ${baselineOf(layout)}`;
  return `${linePath(values, layout, maxValue)} ${under(count - 1)} ${under(0)} Z`;
}

/** Only the top corners are rounded. */
export function roundedBarPath({ x, y, width, height, radius }: Box & { radius: number }): string {
  // A corner is never higher than the bar nor wider than half of it: with a radius of 6, a bar 3
  // high gets 3 and one 8 wide gets 4.
  const corner = clamp(Math.min(radius, height), 0, width / 2);
  const [right, bottom] = [x + width, y + height];
  if (corner === 0) return `M ${x} ${y} H ${right} V ${bottom} H ${x} Z`;
  return `M ${x} ${bottom} V ${y + corner} Q ${x} ${y} ${x + corner} ${y} H ${right - corner} Q ${right} ${y} ${right} ${y + corner} V ${bottom} Z`;
}

export function stackedBarSegments(bar: Place & { segments: readonly Share[]; maxTotal: number }): Tile[] {
  const { x, width } = xForBar(bar);
  // Segments pile up from the baseline in the given order, so the first is the lowest. With a
  // baseline at 120, a graph 110 high and a `maxTotal` of 200, segments of 50 and 100 are 27.5 and
  // 55 high, with tops at 92.5 and 37.5.
  let y = baselineOf(bar.layout);
  return bar.segments.map((segment) => {
    const value = Math.max(0, segment.value);
    const height = (value / Math.max(1, bar.maxTotal)) * bar.layout.graphHeight;
    y -= height;
    return { id: segment.id, value, x, y, width, height };
  });
}

const FULL_TURN = 2 * Math.PI;
/**
 * Fractions of a turn are added up in floating point, so a whole turn may come out a trifle short.
 * Angles are compared with this tolerance.
 */
const HAIR = 1e-6;

const sizeOf = ({ value }: Share) => value;

export const polarPoint = (cx: number, cy: number, radius: number, angle: number) => ({
  x: cx + Math.cos(angle) * radius,
  y: cy + Math.sin(angle) * radius,
});

/** Clockwise from twelve o'clock. */
export function pieSliceGeometry(items: readonly Share[]) {
  const drawn = items.filter(({ value }) => value > 0);
  const total = sumBy(drawn, sizeOf);
  // With y pointing down, -π/2 is the top and growing angles run clockwise. Each slice starts
  // where the one before ended: values of 1 and 3 give -π/2 to 0, then 0 to π.
  let endAngle = -Math.PI / 2;
  return drawn.map(({ id, value }) => {
    const [startAngle, fraction] = [endAngle, value / total];
    endAngle += fraction * FULL_TURN;
    return { id, startAngle, endAngle, midAngle: (startAngle + endAngle) / 2, fraction };
  });
}

type Slice = Record<'cx' | 'cy' | 'innerRadius' | 'outerRadius' | 'startAngle' | 'endAngle', number>;

export function donutSlicePath(slice: Slice): string {
  const { cx, cy, innerRadius, outerRadius, startAngle, endAngle } = slice;
  const sweep = endAngle - startAngle;
  if (sweep <= HAIR || outerRadius <= 0) return '';
  // An arc that ends where it starts is not drawn at all.
  if (sweep >= FULL_TURN - HAIR) {
    // So a whole ring is drawn as two halves. Each sweeps π, well under the full turn, so the call
    // goes only one level deep.
    return [startAngle, startAngle + Math.PI]
      .map((from) => donutSlicePath({ ...slice, startAngle: from, endAngle: from + Math.PI }))
      .join(' ');
  }
  const at = (radius: number, angle: number) => Object.values(polarPoint(cx, cy, radius, angle)).join(' ');
  // Two arcs of one radius can join the same points on the same side of turning; this flag asks
  // for the longer one when the slice passes half a turn.
  const large = sweep > Math.PI ? 1 : 0;
  return [
    `M ${at(outerRadius, startAngle)}`,
    `A ${outerRadius} ${outerRadius} 0 ${large} 1 ${at(outerRadius, endAngle)}`,
    `L ${at(innerRadius, endAngle)}`,
    `A ${innerRadius} ${innerRadius} 0 ${large} 0 ${at(innerRadius, startAngle)} Z`,
  ].join(' ');
}

/**
 * How far the least square tile in a row along `side` is from a square, where 1 is a square. Areas
 * of 4 and 4 along a side of 4 make two tiles of 2 by 2, and so give 1. The areas must be positive
 * and at least one.
 */
function worstAspectRatio(areas: readonly number[], side: number): number {
  const squared = sumBy(areas, (area) => area) ** 2;
  return Math.max((side ** 2 * Math.max(...areas)) / squared, squared / (side ** 2 * Math.min(...areas)));
}

/** Tiles as near to squares as the given order allows. */
export function squarifyTreemap(items: readonly Share[], width: number, height: number): Tile[] {
  const drawn = items.filter(({ value }) => value > 0);
  const total = sumBy(drawn, sizeOf);
  const areaOf = ({ value }: Share) => (value * width * height) / total;

  function lay(rest: readonly Share[], free: Box): Tile[] {
    // Out of room, the remaining items get no tile. They are the last ones, so the tiles before
    // them keep the indexes of their items.
    if (free.width <= 0 || free.height <= 0) return [];
    // The last item takes all the space left, which also takes up any rounding.
    if (rest.length <= 1) return rest.map(({ id, value }) => ({ id, value, ...free }));

    // The row runs along the shorter side, which keeps its tiles from getting long and thin.
    const isColumn = free.width >= free.height;
    const side = isColumn ? free.height : free.width;
    const worstOf = (count: number) => worstAspectRatio(rest.slice(0, count).map(areaOf), side);
    let count = 1;
    // The row grows while its worst tile gets no worse. In a box of 4 by 4, values 3, 3 and 2 have
    // areas 6, 6 and 4: one tile gives 2.67, two give 1.5, three would give 4. So two tiles, 3
    // wide and 2 high, form the first column, and the third gets the strip of 1 by 4.
    while (count < rest.length && worstOf(count + 1) <= worstOf(count)) count++;

    const row = rest.slice(0, count);
    const thickness = sumBy(row, areaOf) / side;
    let offset = 0;
    const tiles = row.map((item) => {
      const [from, length] = [offset, areaOf(item) / thickness];
      offset += length;
      const box = isColumn
        ? { x: free.x, y: free.y + from, width: thickness, height: length }
        : { x: free.x + from, y: free.y, width: length, height: thickness };
      return { id: item.id, value: item.value, ...box };
    });
    const left = isColumn
      ? { ...free, x: free.x + thickness, width: free.width - thickness }
      : { ...free, y: free.y + thickness, height: free.height - thickness };
    return [...tiles, ...lay(rest.slice(count), left)];
  }

  return lay(drawn, { x: 0, y: 0, width, height });
}
