import type { ReactNode } from 'react';
import { useDefaultWarehouse } from '#features/inventory/scope/use-default-warehouse.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  Banner,
  Button,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  FormScreenLayout,
  type Loadable,
  OfflineNotice,
  type PageProps,
  Placeholder,
} from '#ui/index.ts';
import { NoWarehouse } from '../records-page.tsx';
import styles from './lines.module.css';

interface PaperPageProps extends Pick<PageProps, 'title' | 'subtitle' | 'onBack' | 'footer'> {
  /** What the pickers are filled from, and what to say when one of them fails. */
  reads: Loadable<unknown>[];
  failure: string;
  offlineText: string;
  notice?: ReactNode;
  /** What a warehouse is needed for, as "receive stock": said in place of the form where there is none. */
  purpose: string;
  locked: boolean;
  children: ReactNode;
}

/** A form that the cloud must take. What is typed stays on it whatever fails. */
export function PaperPage(props: PaperPageProps) {
  const { reads, failure, offlineText, notice, purpose, locked, children, footer, ...page } = props;
  const { isOnline } = useNetworkStatus();
  const { warehouses, isLoading } = useDefaultWarehouse();
  if (!isLoading && warehouses.length === 0)
    return (
      <FormScreenLayout {...page} maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}>
        <NoWarehouse to={purpose} />
      </FormScreenLayout>
    );
  const failed = reads.filter(({ error }) => error);
  const retry = (
    <Button size="sm" variant="secondary" title="Try again" onPress={() => void failed.map((read) => read.reload())} />
  );
  return (
    <FormScreenLayout {...page} footer={footer} maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}>
      <OfflineNotice>{offlineText}</OfflineNotice>
      {isOnline && failed.length > 0 && <Banner tone="danger" title={failure} action={retry} />}
      {notice}
      {reads.some(({ loading }) => loading) ? (
        <Placeholder of="form" />
      ) : (
        <fieldset className={styles.paper} disabled={locked}>
          {children}
        </fieldset>
      )}
    </FormScreenLayout>
  );
}
