import { createContext, use, useLayoutEffect } from 'react';
import type { MerchantPageHeaderProps } from '../kit/pieces.tsx';

export interface MerchantShellValue {
  setPageHeader(header: MerchantPageHeaderProps | null): void;
}

export const MerchantShellProvider = createContext<MerchantShellValue | null>(null);

export const useMerchantShellOptional = (): MerchantShellValue | null => use(MerchantShellProvider);

/** @public */
export function useMerchantShell(): MerchantShellValue {
  const shell = useMerchantShellOptional();
  if (!shell) throw new Error('useMerchantShell must be used within MerchantShell');
  return shell;
}

/**
 * For a screen with a frame of its own: the shell draws the header above it. A `MerchantPage` has one already.
 * @public
 */
export function useMerchantPageHeader({ eyebrow, title, subtitle, right }: MerchantPageHeaderProps): void {
  const shell = useMerchantShellOptional();
  useLayoutEffect(() => {
    shell?.setPageHeader({ eyebrow, title, subtitle, right });
    return () => shell?.setPageHeader(null);
  }, [shell, eyebrow, title, subtitle, right]);
}
