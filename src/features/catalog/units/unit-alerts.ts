import { UserError } from '#lib/user-error.ts';
import { errorMessage } from '#lib/values.ts';
import { EditRefusal } from '#services/catalog/products/discount-cap.ts';
import { showInfo } from '#ui/index.ts';

const LOAD_FAILED = 'Failed to load unit settings.';

/** Fails on, so that no form is drawn: saving one that did not load would delete the stored packs. */
export function reportLoadFailure(logTag: string, cause: unknown): never {
  console.error(`${logTag} load failed`, cause);
  showInfo('Error', LOAD_FAILED);
  throw new UserError(LOAD_FAILED, { cause });
}

export function reportSaveFailure(logTag: string, error: unknown): void {
  console.error(`${logTag} save failed`, error);
  const title = error instanceof EditRefusal ? error.title : 'Could not save';
  showInfo(title, errorMessage(error, 'Failed to save unit settings.'));
}
