import { useEffect } from 'react';
import { APP_CONFIG } from '#platform/app-config.ts';

/** Names the browser's tab after the heading that is in view; the one before it comes back afterwards. */
export function useTabTitle(title: string | undefined): void {
  useEffect(() => {
    if (!title) return;
    const before = document.title;
    document.title = `${title} · ${APP_CONFIG.name}`;
    return () => {
      document.title = before;
    };
  }, [title]);
}
