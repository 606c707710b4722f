import type { ReactNode } from 'react';
import { ReportScreenLayout, type ReportScreenLayoutProps } from '#features/reports/frame/report-screen-layout.tsx';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { Banner, Button, showSuccessToast } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';

export const STOCK_LOADING = 'Loading store stock...';

export function BayloftBanner(props: { message?: string; action?: ReactNode }) {
  const { message = 'Quantities are this outlet’s Floor and warehouses.', action } = props;
  return <Banner tone="warning" title={message} action={action} />;
}

export const toastStockSaved = (label?: string) => showSuccessToast(label ? `Saved ${label}.` : 'Saved.');

interface BayloftScreenProps extends Omit<ReportScreenLayoutProps, 'loading' | 'loadingLabel' | 'banner'> {
  /** What the body shows is right without the whole catalog, so the first look will do. */
  early?: boolean;
  /** It waits for something else too. */
  waiting?: boolean;
}

/** The frame of every Bayloft screen. Its body and footer wait for the snapshot. */
export function BayloftScreen({ early, waiting, ...props }: BayloftScreenProps) {
  const { hydrate, hasFirstLook, reload } = useBayloft();
  return (
    <ReportScreenLayout
      onBack={useSafeBackHandler()}
      {...props}
      loading={waiting || (hydrate === 'loading' && !(early && hasFirstLook))}
      loadingLabel={STOCK_LOADING}
      banner={
        hydrate === 'failed' && (
          <BayloftBanner
            message="Could not load store stock. Open Stock again after a sync."
            action={<Button size="sm" variant="secondary" title="Try again" onPress={reload} />}
          />
        )
      }
    />
  );
}
