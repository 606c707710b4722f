// For a long list of ids bound one by one. Where the list can go as one value, `SQL_LIST` is simpler.
import { chunk } from '#lib/values.ts';
import { placeholders } from './rows.ts';

export const SQLITE_IN_CHUNK_SIZE = 400;

const atLeast = (least: number, value: number) => Math.max(least, Math.floor(value) || 0);

export const chunkList = <T>(items: readonly T[], size = SQLITE_IN_CHUNK_SIZE): T[][] => chunk(items, atLeast(1, size));

export const sqliteInPlaceholders = (count: number): string => placeholders(Array.from({ length: count }));

export const sqliteInChunkSizeForRepeatedBinds = (bindsPerItem: number, fixedBinds = 0, limit = SQLITE_IN_CHUNK_SIZE) =>
  atLeast(1, (limit - atLeast(0, fixedBinds)) / atLeast(1, bindsPerItem));

export async function queryInChunks<Item, Found>(
  items: readonly Item[],
  run: (part: Item[], placeholders: string) => Promise<Found[]>,
  size = SQLITE_IN_CHUNK_SIZE,
): Promise<Found[]> {
  const answers: Found[][] = [];
  for (const part of chunkList(items, size)) answers.push(await run(part, sqliteInPlaceholders(part.length)));
  return answers.flat();
}
