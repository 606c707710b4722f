import { useEffect, useState } from 'react';

const TYPING_PAUSE_MS = 250;

/** A search text, trimmed, once the typing has paused; `settle` takes a text at once. */
export function useSettling(typed: string): [settled: string, settle: (text: string) => void] {
  const [settled, setSettled] = useState(typed.trim());
  const settle = (text: string) => setSettled(text.trim());
  useEffect(() => {
    const timer = setTimeout(() => setSettled(typed.trim()), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed]);
  return [settled, settle];
}

export const useSettled = (typed: string): string => useSettling(typed)[0];
