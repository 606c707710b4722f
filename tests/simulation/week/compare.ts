import type { Reading } from './figures.ts';
import type { Amounts } from './ledger.ts';

const nameOf = ({ report, figure }: Reading) => `${report}: ${figure}`;

/**
 * Where a report's figure has risen by another amount than in the ledger. Every key of the ledger is looked for in
 * each report of that figure, so a row that a report leaves out is found too.
 */
export function differences(
  ledger: Record<string, Amounts>,
  before: Map<string, Reading[]>,
  after: Map<string, Reading[]>,
): string[] {
  const read = new Set([...after.values()].flat().map(({ figure }) => figure));
  const found = Object.keys(ledger).flatMap((figure) => (read.has(figure) ? [] : `No report tells the ${figure}`));
  for (const [where, readings] of after) {
    const old = new Map(before.get(where)?.map((reading) => [nameOf(reading), reading.amounts]));
    for (const reading of readings) {
      const [booked = {}, was = {}] = [ledger[reading.figure], old.get(nameOf(reading))];
      const { amounts } = reading;
      for (const key of new Set([...Object.keys(booked), ...Object.keys(amounts), ...Object.keys(was)])) {
        const [risen, expected] = [(amounts[key] ?? 0) - (was[key] ?? 0), booked[key] ?? 0];
        const excess = Math.round((risen - expected) * 1000) / 1000;
        if (excess !== 0)
          found.push(
            `${where}, ${nameOf(reading)}, ${key}: ${risen}, in the ledger ${expected} (${excess > 0 ? '+' : ''}${excess})`,
          );
      }
    }
  }
  return found;
}
