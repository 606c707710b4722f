/*
 * Compares, for up to fifty seeded rows of each addressed table, the JSON that `wireText` builds
 * from the row with what SQLite writes for it.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { ADDRESSED_TABLES } from './audiences.ts';
import { wire, wireText } from './wire.ts';

const running = useTestCloud({ seed: 'trading' });

test('what is told of a row at hand is what SQLite tells of it', () => {
  const { db } = running.cloud;
  for (const table of ADDRESSED_TABLES) {
    for (const row of db.where(table, {}).slice(-50)) {
      expect(JSON.parse(wireText(db, table, row)), table).toEqual(wire(db, table, row));
    }
  }
});
