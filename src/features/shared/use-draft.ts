import { useState } from 'react';

/** State that starts from what a parent gives, and starts over when the content of that changes. */
export function useDraft<Value>(given: Value) {
  const content = JSON.stringify(given);
  const [seen, setSeen] = useState(content);
  const [draft, setDraft] = useState(given);
  if (content !== seen) {
    setSeen(content);
    setDraft(given);
  }
  return [draft, setDraft] as const;
}
