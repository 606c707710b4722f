/*
 * Logs the error in full but alerts with plain wording.
 */
import { showAlert } from '#ui/index.ts';

export function reportFailure(log: string, error: unknown, message: string): void {
  console.error(log, error);
  showAlert('Error', message);
}
