import { isLocalSchemaFaultError } from './schema-faults.ts';

/**
 * A device with an older database may lack a table or a column, and then keeps none of what is read. Any other failure is
 * the caller's: it must not look like nothing.
 */
export async function ifKeptHere<Found>(read: () => Promise<Found>): Promise<Found | undefined> {
  try {
    return await read();
  } catch (error) {
    if (!isLocalSchemaFaultError(error)) throw error;
    console.warn('[kept-here] A table or column is missing:', error);
    return undefined;
  }
}

export const rowsKeptHere = async <Row>(read: () => Promise<Row[]>): Promise<Row[]> => (await ifKeptHere(read)) ?? [];
