// Apart from the kit's index, so that only screens with a chart load these.
export * from './cartesian-charts.tsx';
export { buildPieCells } from './cells.ts';
export * from './colors.ts';
export * from './pie-chart.tsx';
export * from './ranked-bars.tsx';
export * from './scales.ts';
export * from './shapes.ts';
export * from './sizing.ts';
export * from './treemap-chart.tsx';
