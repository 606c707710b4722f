import { createContext, use } from 'react';
import { useTypeScale } from '../theme/text-size.ts';
import { useMinWidth } from './use-responsive.ts';

/** By how much an open menu narrows the page beside it. */
export const MenuWidth = createContext(0);

/** For what is full of words: large text and an open menu leave it less of the same window. */
export const useMinPageWidth = (width: number): boolean =>
  useMinWidth((width * Math.max(16, useTypeScale().md)) / 16 + use(MenuWidth));
