import { useState } from 'react';

/** A choice that an address starts. The tab stays mounted, so another address must start it again. */
export function useLinkedChoice<Choice>(linked: Choice) {
  const [chosen, setChosen] = useState({ linked, choice: linked });
  if (chosen.linked !== linked) setChosen({ linked, choice: linked });
  return [chosen.choice, (choice: Choice) => setChosen({ linked, choice })] as const;
}
