// Offered to callers to come: ways from the team to the stock, a page's title, cards for the Control Centre, and a page header for a
// screen with a frame of its own.
import { use, useLayoutEffect } from 'react';
import type { MerchantPageHeaderProps } from './kit/pieces.tsx';
import { MerchantShellProvider, type MerchantShellValue } from './shell/shell-context.ts';

export const MOVEMENTS_ROUTE = '/(tabs)/bayloft/movements';
export const RECEIVE_ROUTE = '/bayloft/receive';

export const shouldShowTeamPhoneDetail = (isWide: boolean, selected: unknown): boolean => !isWide && Boolean(selected);

export const useMerchantShellOptional = (): MerchantShellValue | null => use(MerchantShellProvider);

export function useMerchantShell(): MerchantShellValue {
  const shell = useMerchantShellOptional();
  if (!shell) throw new Error('useMerchantShell must be used within MerchantShell');
  return shell;
}

/** The shell draws the header above the screen. A `MerchantPage` has one already. */
export function useMerchantPageHeader({ eyebrow, title, subtitle, right }: MerchantPageHeaderProps): void {
  const shell = useMerchantShellOptional();
  useLayoutEffect(() => {
    shell?.setPageHeader({ eyebrow, title, subtitle, right });
    return () => shell?.setPageHeader(null);
  }, [shell, eyebrow, title, subtitle, right]);
}

export { titleOf as titleForMerchantPath } from '#features/shell/routing/pages.ts';
export { MerchantFeaturedCard, MerchantQuickOverview } from './kit/cards.tsx';
