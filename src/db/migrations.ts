import { applyMigrations } from './repairs/pass.ts';
import { withDbTransaction } from './transaction.ts';
import type { LocalDb } from './types.ts';

/** Repairs the open file as every open does, for when something is found missing later. */
export const runLocalMigrations = (db?: LocalDb): Promise<void> =>
  withDbTransaction(applyMigrations, { db, label: 'migrations' });
