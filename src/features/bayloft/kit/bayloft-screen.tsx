import type { ReactNode } from 'react';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import {
  Banner,
  Button,
  ListSkeleton,
  Page,
  type PageProps,
  Row,
  SearchField,
  showSuccessToast,
  Text,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';

export function BayloftBanner(props: { message?: string; action?: ReactNode }) {
  const { message = 'Quantities are this outlet’s Floor and warehouses.', action } = props;
  return <Banner tone="warning" title={message} action={action} />;
}

export const toastStockSaved = (label?: string) => showSuccessToast(label ? `Saved ${label}.` : 'Saved.');

interface BayloftScreenProps extends Omit<PageProps, 'toolbar'> {
  headerActionsEnd?: ReactNode;
  searchQuery?: string;
  onSearchChange?(query: string): void;
  searchPlaceholder?: string;
  /** Beside the search. */
  searchAccessory?: ReactNode;
  /** Above the body. */
  collapsiblePanel?: ReactNode;
  syncMessage?: string;
}

/** The frame of every Bayloft screen. Its body and footer wait for the snapshot. */
export function BayloftScreen(props: BayloftScreenProps) {
  const { searchQuery = '', onSearchChange, searchPlaceholder, searchAccessory, ...rest } = props;
  const { headerActionsEnd, collapsiblePanel, syncMessage, actions, footer, children, ...page } = rest;
  const { hydrate, reload } = useBayloft();
  const goBack = useSafeBackHandler();
  const loading = hydrate === 'loading';
  return (
    <Page
      onBack={goBack}
      {...page}
      toolbar={
        onSearchChange && (
          <Row>
            <SearchField value={searchQuery} onChange={onSearchChange} placeholder={searchPlaceholder} />
            {searchAccessory}
          </Row>
        )
      }
      actions={
        (actions || headerActionsEnd) && (
          <>
            {actions}
            {headerActionsEnd}
          </>
        )
      }
      footer={!loading && footer}
    >
      {hydrate === 'failed' && (
        <BayloftBanner
          message="Could not load store stock. Open Stock again after a sync."
          action={<Button size="sm" variant="secondary" title="Try again" onPress={reload} />}
        />
      )}
      {syncMessage && <Banner>{syncMessage}</Banner>}
      {collapsiblePanel}
      {loading ? (
        <div role="status">
          <Text tone="muted">Loading store stock...</Text>
          <ListSkeleton />
        </div>
      ) : (
        children
      )}
    </Page>
  );
}
