import { useState } from 'react';
import { rebase } from '#lib/rebase.ts';

/** An edit of what is stored. A colleague's change that arrives meanwhile comes through, except where it was edited here. */
export function useStoredEdit<T>(stored: T | undefined) {
  const [edit, setEdit] = useState<{ from: T | undefined; to: T }>();
  return {
    /** Undefined while `stored` is. */
    value: edit && stored !== undefined ? rebase(edit.from ?? stored, edit.to, stored) : stored,
    isEdited: edit !== undefined,
    change: (to: T) => setEdit({ from: stored, to }),
    clear: () => setEdit(undefined),
  };
}
