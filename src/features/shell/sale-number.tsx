import { nowMs } from '#lib/time.ts';
import { PageName } from './page-name.tsx';

/** The page of sales, with one of them by its number or with all, whatever day they were made on. */
export const salesParams = (search?: string) => ({ search, period: 'all', openedAt: String(nowMs()) });

/** It opens the sale, for those who may. With `children` as its text. */
export const SaleNumber = ({ of: number, children = number }: { of: string; children?: string }) => (
  <PageName of="/sales" params={() => salesParams(number)}>
    {children}
  </PageName>
);
