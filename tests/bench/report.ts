export interface Figure {
  what: string;
  value: number;
  unit: 'ms' | 's' | 'kB' | 'MB' | '%';
  /** To stay within, where one is set: on this machine as it is, and with the brake of a cheap device on. */
  target?: number;
  slowTarget?: number;
  note?: string;
}

const amount = (value: number, unit: Figure['unit']) =>
  `${value.toFixed(unit === 's' || unit === '%' ? 1 : 0)} ${unit}`;

export function printFigure(figure: Figure, isBraked: boolean): void {
  const { what, value, unit, note = '' } = figure;
  const target = isBraked ? figure.slowTarget : figure.target;
  const verdict = target === undefined ? '' : `${value <= target ? 'met   ' : 'MISSED'}  goal ${target} ${unit}`;
  console.log(`${what.padEnd(40)}${amount(value, unit).padStart(9)}   ${verdict.padEnd(23)}${note}`.trimEnd());
}

/** The middle one of many tries counts; the slowest stands beside it. */
export function ofTries(what: string, times: number[], target?: number, slowTarget?: number): Figure {
  const sorted = times.toSorted((a, b) => a - b);
  const value = sorted[Math.floor(sorted.length / 2)] ?? Number.NaN;
  const note = `median of ${times.length}, slowest ${amount(Math.max(...times), 'ms')}`;
  return { what, value, unit: 'ms', target, slowTarget, note };
}

export const seconds = (ms: number): string => amount(ms / 1000, 's');
