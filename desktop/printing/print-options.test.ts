/*
 * Checks how loose print requests become page size, margins and copies. Each case pairs a request
 * with these three values, and undefined as the size means the printer's own default.
 */
import { expect, test } from 'vitest';
import { resolvePrintJob } from './print-options.ts';

/**
 * In micrometres: 80 mm wide and as long as A4.
 */
const roll = { width: 80_000, height: 297_000 };

test.each([
  ['Receipt 7', [undefined, 'default', 1]],
  [{ paperSize: '80mm', copies: 2.7 }, [roll, 'none', 2]],
  [{ paperSize: '80MM', copies: 0.5 }, [roll, 'default', 1]],
  [{ paperSize: '80mm', marginsType: 'printableArea', copies: -1 }, [roll, 'printableArea', 1]],
  [{ paperSize: 'LETTER', marginsType: 'wide', copies: '3' }, ['Letter', 'default', 1]],
  [{ paperSize: 'Legal' }, ['Legal', 'default', 1]],
  [{ paperSize: { width: 50_000, height: Number.NaN } }, [undefined, 'default', 1]],
])('%j', (given, expected) => {
  const { pageSize, margins, copies } = resolvePrintJob(given).options;
  expect([pageSize, margins?.marginType, copies]).toEqual(expected);
});
