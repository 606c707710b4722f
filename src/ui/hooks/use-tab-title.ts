import { createContext, use, useEffect } from 'react';
import { APP_CONFIG } from '#platform/app-config.ts';

/** What the page in view is called. */
export const PageTitleContext = createContext<string | undefined>(undefined);

/** The page's title, unless it is given one of its own. Null is none. */
export function usePageTitle(own?: string | null): string | undefined {
  const title = use(PageTitleContext);
  return own === undefined ? title : (own ?? undefined);
}

/** Names the browser's tab after the heading that is in view, and returns it; the one before it comes back afterwards. */
export function useTabTitle(own?: string | null): string | undefined {
  const title = usePageTitle(own);
  useEffect(() => {
    if (!title) return;
    const before = document.title;
    document.title = `${title} · ${APP_CONFIG.name}`;
    return () => {
      document.title = before;
    };
  }, [title]);
  return title;
}
