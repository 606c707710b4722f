/*
 * Lets a screen inside the shell set the header above it, or clear it with null.
 */
import { createContext } from 'react';
import type { MerchantPageHeaderProps } from '../kit/pieces.tsx';

export interface MerchantShellValue {
  setPageHeader(header: MerchantPageHeaderProps | null): void;
}

export const MerchantShellProvider = createContext<MerchantShellValue | null>(null);
