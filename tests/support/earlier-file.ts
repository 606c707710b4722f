import { watchMoneySql } from '#lib/trade/money/money-book.ts';

/** A file from before money movements were written down has no triggers, which would hold on to their columns. */
export const WITHOUT_TRIGGERS = [...(watchMoneySql([]) ?? '').matchAll(/CREATE TRIGGER (\w+)/g)]
  .map(([, name]) => `DROP TRIGGER ${name};`)
  .join(' ');
