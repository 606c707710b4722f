/*
 * Compares what `wireRows` sends for each addressed table of a seeded cloud with the shape that
 * `row` declares.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { asDescribed } from '#tests/held-to-contract.ts';
import { ADDRESSED_TABLES } from '../core/audiences.ts';
import { wireRows } from '../core/wire.ts';
import { row } from './rows.ts';

const cloud = useTestCloud({ seed: 'trading' });

test('the rows of a shop that has traded for weeks travel as the contract says', () => {
  const { db } = cloud.cloud;
  // Soft, so that a table that fails doesn't hide later ones; each shows five mismatches at most.
  for (const table of ADDRESSED_TABLES)
    expect.soft(asDescribed([row(table)], wireRows(db, table, {})).slice(0, 5), table).toEqual([]);
});
