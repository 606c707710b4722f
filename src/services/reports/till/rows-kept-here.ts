import { isLocalSchemaFaultError } from '#db/schema-faults.ts';

/**
 * A device with an older database may lack a table or a column, and then has no such rows. Any other failure is the
 * report's own: it must not say that nothing was sold.
 */
export async function rowsKeptHere<Row>(read: () => Promise<Row[]>): Promise<Row[]> {
  try {
    return await read();
  } catch (error) {
    if (!isLocalSchemaFaultError(error)) throw error;
    console.warn('[local-reports] query failed', error);
    return [];
  }
}
