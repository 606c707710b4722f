/*
 * Frames a searchable list of records with a detail beside it, or in its place on a narrow window.
 * The caller owns the search text, the selection and the rows, and passes in how a record becomes
 * a row; `RecordsPage` works out which of the loading, empty, obstacle or list states to show. The
 * heading for a detail and the notice for a missing warehouse are shared with other screens.
 */
import type { ComponentProps, ReactNode } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { SyncStatusBar } from '#features/sync/sync-status-bar.tsx';
import {
  AvatarListRow,
  EmptyState,
  HelperText,
  ListPane,
  type Loadable,
  LoadState,
  MasterDetailShell,
  MetaTitle,
  ModalCloseButton,
  Obstacle,
  Page,
  type PageProps,
  Placeholder,
  Row,
  SearchField,
  Spinner,
  Stack,
  Text,
  useMasterDetailSplit,
  usePageTitle,
  VirtualList,
} from '#ui/index.ts';
import { addWarehouse } from './create-links.ts';

interface RecordsPageProps<Item> extends Pick<PageProps, 'title' | 'subtitle' | 'actions'> {
  /**
   * The read behind `rows`. It drives loading, failure and refresh, while `rows` is what the
   * caller's search leaves of it.
   */
  of: Loadable<unknown>;
  search: { value: string; onChange(text: string): void; placeholder: string };
  /** Under the search field: chips or figures. */
  summary: ReactNode;
  syncMessage?: string;
  countLine: string;
  loadingText?: string;
  /** In place of the list. */
  obstacle?: ReactNode;
  rows: readonly Item[];
  empty: ReactNode;
  /**
   * Its result is spread over the row's own props.
   */
  rowOf(item: Item): ComponentProps<typeof AvatarListRow>;
  selectedId: string | undefined;
  onSelect(item: Item | undefined): void;
  /** Beside the list, or on a narrow window in its place. */
  detail: ReactNode;
  emptyDetail: { title: string; description: string };
}

/** The frame of the warehouse's lists. */
export function RecordsPage<Item extends { id: string }>(props: RecordsPageProps<Item>) {
  const { title, subtitle, actions, of, rows, loadingText } = props;
  const split = useMasterDetailSplit();
  // The path is passed as the place to go back to.
  const goBack = useSafeBackHandler('/warehouse');
  const label = usePageTitle(title);

  // Beside a search for one product, another's "Adjust stock" would be pressed by mistake.
  const detail = rows.some(({ id }) => id === props.selectedId) && props.detail;

  // Figures of a list that could not be read would all say 0.
  const isUnknown = of.data === undefined && (of.needsNetwork || of.error !== null);
  // The count line waits for data, so it never reports a number for a list that was not read. The
  // search field stays in every state. When `syncMessage` is given, the end of a sync reloads the
  // list.
  const header = (
    <>
      <SearchField data-wants-codes washed autoCorrect="off" autoCapitalize="none" {...props.search} />
      {props.syncMessage && <SyncStatusBar message={props.syncMessage} onSynced={of.reload} />}
      {!isUnknown && props.summary}
      {of.data !== undefined && (
        <Row justify="space-between" wrap>
          <MetaTitle>{props.countLine}</MetaTitle>
          {split && <HelperText variant="xs">Select a row for details</HelperText>}
        </Row>
      )}
    </>
  );
  // A caller's `loadingText` replaces the plain placeholder with a spinner and words that are
  // announced as a status.
  const loading = loadingText ? (
    <Row role="status" justify="center" padding="lg">
      <Spinner />
      <Text tone="muted">{loadingText}</Text>
    </Row>
  ) : (
    <Placeholder />
  );
  // `rowOf` is spread last, so a caller can override the defaults above it, such as `avatarSeed`.
  const renderRow = (item: Item) => (
    <AvatarListRow
      variant="inset"
      avatarSeed={item.id}
      selected={item.id === props.selectedId}
      onPress={() => props.onSelect(item)}
      {...props.rowOf(item)}
    />
  );

  // No first row is offered while an obstacle stands in place of the list, so none is opened that
  // cannot be seen. Emptiness is judged by `rows` and not by the data, so a search without hits
  // shows `empty` too.
  return (
    <Page title={title} subtitle={subtitle} actions={actions} onBack={goBack} scrollable={false}>
      <MasterDetailShell
        hasSelection={Boolean(detail)}
        first={props.obstacle ? undefined : rows[0]}
        openFirst={props.onSelect}
        detail={detail}
        onClose={() => props.onSelect(undefined)}
        emptyDetail={<EmptyState icon="reader-outline" {...props.emptyDetail} />}
        master={
          <ListPane header={header} onRefresh={of.reload}>
            {props.obstacle || (
              <LoadState of={of} skeleton={loading} empty={props.empty} isEmpty={() => rows.length === 0}>
                {() => <VirtualList label={label} rows={rows} renderRow={renderRow} />}
              </LoadState>
            )}
          </ListPane>
        }
      />
    </Page>
  );
}

/**
 * `minWidth: 0` lets the text column shrink within the row, and long references without spaces
 * break instead of pushing the close button out.
 */
export const RecordHeading = (props: { title: string; subtitle: string; onDismiss?(): void; children?: ReactNode }) => (
  <Row gap="md">
    <Stack gap={2} grow style={{ minWidth: 0, overflowWrap: 'anywhere' }}>
      <Text as="h2" variant="lg" weight="bold">
        {props.title}
      </Text>
      <Text variant="sm" tone="muted">
        {props.subtitle}
      </Text>
    </Stack>
    {props.children}
    {props.onDismiss && <ModalCloseButton label="Close" onPress={props.onDismiss} />}
  </Row>
);

const NONE_SERVES_IT = 'No warehouse that you may see serves this outlet yet.';

/**
 * `to` completes the title: `receive stock` gives `Set up a warehouse to receive stock`. The
 * button gets its label only if the user may create a warehouse; others see just the reason.
 */
export function NoWarehouse({ to, reason = NONE_SERVES_IT }: { to: string; reason?: string }) {
  const { can } = usePermission();
  return (
    <Obstacle
      icon="business-outline"
      title={`Set up a warehouse to ${to}`}
      reason={reason}
      actionLabel={can('warehouse', 'create') ? 'Create warehouse' : undefined}
      onAction={addWarehouse}
    />
  );
}
