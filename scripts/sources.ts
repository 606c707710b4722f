import { globSync, readFileSync } from 'node:fs';

/** The source of each file, by its path. */
export type Sources = Record<string, string>;

export const readSources = (pattern: string, exclude: string[] = []): Sources =>
  Object.fromEntries(
    globSync(pattern, { exclude }).map((file) => [file.replaceAll('\\', '/'), readFileSync(file, 'utf8')]),
  );
