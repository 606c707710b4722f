import { useState } from 'react';

/** What was loaded when the typing began: what a colleague has changed since was not to be seen under it. */
export function useOpened<Loaded>(loaded: Loaded, isDirty: boolean): Loaded {
  const [opened, setOpened] = useState(loaded);
  if (!isDirty && opened !== loaded) setOpened(loaded);
  return isDirty ? opened : loaded;
}
