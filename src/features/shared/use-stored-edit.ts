import { rebase } from '#lib/rebase.ts';
import { useHeld } from './use-kept.ts';

/**
 * An edit of what is stored. A colleague's change that arrives meanwhile comes through, except where it was edited here.
 * With a `name` it outlasts a reload.
 */
export function useStoredEdit<T>(stored: T | undefined, name?: string) {
  const [edit, setEdit] = useHeld<{ from: T | undefined; to: T } | undefined>(name, undefined);
  return {
    /** Undefined while `stored` is. */
    value: edit && stored !== undefined ? rebase(edit.from ?? stored, edit.to, stored) : stored,
    isEdited: edit !== undefined,
    change: (to: T) => setEdit({ from: stored, to }),
    clear: () => setEdit(undefined),
  };
}
