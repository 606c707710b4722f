/** Binds a whole list as one JSON value: `id IN ${SQL_LIST}` with `listOf(ids)`. */
export const SQL_LIST = '(SELECT value FROM json_each(?))';

export const listOf = (values: Iterable<string | number | null | undefined>): string => JSON.stringify([...values]);

/** Stored JSON that can't be read counts as empty, where SQLite would fail the whole query. */
export const jsonOrEmpty = (column: string): string => `iif(json_valid(${column}), ${column}, '{}')`;
