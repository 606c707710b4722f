/**
 * Writes the rows in bulk. When that fails, halves the list until the bad rows stand alone, and returns those.
 * `write` must store all of its rows or none. An error that `isRowFault` rejects is thrown.
 */
export async function writeIsolatingFailures<T>(
  rows: readonly T[],
  write: (rows: readonly T[]) => Promise<void>,
  isRowFault: (error: unknown) => boolean = () => true,
): Promise<{ row: T; error: unknown }[]> {
  if (rows.length === 0) return [];
  try {
    await write(rows);
    return [];
  } catch (error) {
    if (!isRowFault(error)) throw error;
    if (rows.length === 1) return rows.map((row) => ({ row, error }));
    const half = rows.length >> 1;
    const failures = await writeIsolatingFailures(rows.slice(0, half), write, isRowFault);
    return [...failures, ...(await writeIsolatingFailures(rows.slice(half), write, isRowFault))];
  }
}
