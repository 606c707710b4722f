/*
 * Gives a missing printer an error code, so that callers can recognise it without reading the
 * message.
 */
import { codedError, hasErrorCode } from '#lib/error-codes.ts';

const NO_PRINTER = 'no_printer';

export function assertPrinter(found: unknown): asserts found {
  if (!found) throw codedError(NO_PRINTER, 'No printer configured');
}

export const isMissingPrinterError = (error: unknown): boolean => hasErrorCode(error, NO_PRINTER);
