import { useEffect, useEffectEvent, useRef } from 'react';
import { useBayloft } from './bayloft-provider.tsx';

/**
 * Follows each link to a screen that stays mounted once, when the goods are loaded. `followed` is one that was followed
 * before a reload. What it returns lets the same link be followed again.
 */
export function useFollowedLink(link: string, follow: () => void, followed: string | null = null): () => void {
  const { isFresh } = useBayloft();
  const last = useRef(followed);
  const onLink = useEffectEvent(follow);
  useEffect(() => {
    if (!isFresh || last.current === link) return;
    last.current = link;
    onLink();
  }, [isFresh, link]);
  return () => {
    last.current = null;
  };
}
