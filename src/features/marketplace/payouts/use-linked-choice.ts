import { useState } from 'react';
import { useRouteParams } from '#features/shell/navigation.tsx';
import { router } from '#platform/navigation.ts';

/** A choice that an address starts. The tab stays mounted, so another address must start it again. */
export function useLinkedChoice<Choice>(param: string, choiceOf: (value?: string) => Choice) {
  const linked = choiceOf(useRouteParams()[param]);
  const [chosen, setChosen] = useState({ linked, choice: linked });
  if (chosen.linked !== linked) setChosen({ linked, choice: linked });
  function choose(choice: Choice): void {
    // Left in the address, it would make the same link lead nowhere the next time.
    router.setParams({ [param]: null });
    setChosen({ linked: choiceOf(), choice });
  }
  return [chosen.choice, choose] as const;
}
