import { rebase } from '#lib/rebase.ts';
import { useHeld } from './use-kept.ts';

/**
 * An edit of what is stored. A colleague's change that arrives meanwhile comes through, except where it was edited here.
 * With a `name` it outlasts a reload.
 */
export function useStoredEdit<T>(stored: T | undefined, name?: string) {
  const [edit, setEdit] = useHeld<{ from: T | undefined; to: T } | undefined>(name, undefined);
  /** The edit, or what it began with, as a colleague's changes since leave it. */
  const since = (from: T | undefined, to: T | undefined) =>
    edit && stored !== undefined ? rebase(from ?? stored, to ?? stored, stored) : stored;
  const opened = since(edit?.to, edit?.from);
  return {
    /** Undefined while `stored` is. */
    value: since(edit?.from, edit?.to),
    /** What stood where it was edited when that began, else what stands now. A save takes it along. */
    opened,
    isEdited: edit !== undefined,
    change: (to: T) => setEdit({ from: opened, to }),
    /** Goes back to what is stored, shown as `view` has it. */
    clear: (view?: T) => setEdit(view && { from: stored, to: view }),
  };
}
