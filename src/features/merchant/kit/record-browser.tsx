import { type ComponentProps, Fragment, type ReactNode, useState } from 'react';
import {
  Avatar,
  AvatarListRow,
  DetailPane,
  EmptyState,
  HelperText,
  type IconName,
  ListPane,
  type Loadable,
  LoadState,
  MasterDetailShell,
  MetaTitle,
  type MetricsRibbonItem,
  ModalCloseButton,
  Obstacle,
  type PageProps,
  Placeholder,
  Row,
  SearchField,
  SlimMetricsRibbon,
  Stack,
  Text,
  useMasterDetailSplit,
  usePageTitle,
  VirtualList,
} from '#ui/index.ts';
import { useActiveMerchantId } from '../use-active-merchant.ts';
import { MerchantPage } from './merchant-page.tsx';

/** Draws its children for the active business, and anew for another: nothing typed for one is saved into the other. */
export function WithMerchant({ children }: { children(merchantId: string): ReactNode }) {
  const { merchantId, loading } = useActiveMerchantId();
  if (merchantId) return <Fragment key={merchantId}>{children(merchantId)}</Fragment>;
  return (
    <MerchantPage>
      {loading ? (
        <Placeholder />
      ) : (
        <Obstacle
          icon="business-outline"
          title="No organisation"
          reason="No organisation context yet. Open Control Centre and try again."
        />
      )}
    </MerchantPage>
  );
}

/** The head of a record's detail: who or what it is, and how it stands. */
export function RecordIdentity(props: {
  id: string;
  name: string;
  avatarName?: string;
  /** Of a thing, in place of initials. */
  sign?: IconName;
  /** Of an outlet: its logo. */
  logoUrl?: string | null;
  line: string;
  children?: ReactNode;
}) {
  return (
    <Row gap="md">
      <Avatar
        name={props.avatarName ?? props.name}
        seed={props.id || props.name}
        sign={props.sign}
        imageUrl={props.logoUrl}
        size={56}
      />
      <Stack gap={2} grow style={{ minWidth: 0, overflowWrap: 'anywhere' }}>
        <Text as="h3" variant="lg" weight="bold">
          {props.name}
        </Text>
        <Text variant="sm" tone="muted">
          {props.line}
        </Text>
      </Stack>
      {props.children}
    </Row>
  );
}

export function DetailHeading({ title, onDismiss }: { title: string; onDismiss?(): void }) {
  return (
    <Row justify="space-between">
      <Text as="h2" weight="semiBold" tone="muted">
        {title}
      </Text>
      {onDismiss && <ModalCloseButton onPress={onDismiss} />}
    </Row>
  );
}

interface RecordBrowserProps<Item> {
  page: PageProps;
  of: Loadable<Item[]>;
  /** The time to load more. */
  onEndReached?(): void;
  /** Above the search field. */
  notice?: ReactNode;
  /** For a screen that always has one record in hand. A wide window shows it unasked, also while it is filtered out. */
  current?: { id: string | undefined; onChange(id: string): void };
  searchPlaceholder: string;
  /** `query` is trimmed, in lower case and not empty. */
  matches?(item: Item, query: string): boolean;
  /** In place of `matches`, for a list that the cloud searches. */
  onSearch?(typed: string): void;
  ribbon?(found: Item[]): MetricsRibbonItem[];
  countLine(count: number, searching: boolean): string;
  /** Beside the count, where the detail stands beside the list. */
  hint?: string;
  empty: string;
  rowOf(item: Item): ComponentProps<typeof AvatarListRow>;
  detailTitle: string;
  emptyDetail: ComponentProps<typeof EmptyState>;
  children(item: Item): ReactNode;
}

/** A searchable list with the chosen record beside it, or on a narrow window over it. */
export function RecordBrowser<Item extends { id: string }>(props: RecordBrowserProps<Item>) {
  const { of, current, ribbon, detailTitle, children } = props;
  const split = useMasterDetailSplit();
  const label = usePageTitle(props.page.title);
  const [search, setSearch] = useState('');
  const [chosen, setChosen] = useState<{ id: string; split: boolean }>();
  if (chosen?.split && !split) setChosen(undefined);

  const query = search.trim().toLowerCase();
  const found = of.data?.filter((item) => !query || (props.matches?.(item, query) ?? true)) ?? [];
  const selected = current
    ? of.data?.find(({ id }) => id === current.id && (split || id === chosen?.id))
    : found.find(({ id }) => id === chosen?.id);
  const close = () => setChosen(undefined);
  function choose(item?: Item): void {
    setChosen(item && { id: item.id, split });
    if (item) current?.onChange(item.id);
  }

  const header = (
    <>
      {props.notice}
      <SearchField
        data-wants-codes
        washed
        placeholder={props.searchPlaceholder}
        autoCorrect="off"
        autoCapitalize="none"
        value={search}
        onChange={(typed) => {
          setSearch(typed);
          props.onSearch?.(typed);
        }}
      />
      {ribbon && Boolean(of.data?.length) && <SlimMetricsRibbon oneLine items={ribbon(found)} />}
      {of.data && (
        <Row justify="space-between">
          <MetaTitle>{props.countLine(found.length, query !== '')}</MetaTitle>
          {split && <HelperText variant="xs">{props.hint}</HelperText>}
        </Row>
      )}
    </>
  );

  return (
    <MerchantPage {...props.page} scrollable={false}>
      <MasterDetailShell
        hasSelection={Boolean(selected)}
        first={found[0]}
        openFirst={choose}
        emptyDetail={<EmptyState {...props.emptyDetail} />}
        master={
          <ListPane header={header} onRefresh={of.reload}>
            <LoadState of={of} empty={props.empty} isEmpty={() => found.length === 0}>
              {() => (
                <VirtualList
                  label={label}
                  rows={found}
                  onEndReached={props.onEndReached}
                  renderRow={(item) => (
                    <AvatarListRow
                      variant="inset"
                      avatarSeed={item.id}
                      selected={split && item === selected}
                      onPress={() => choose(item)}
                      {...props.rowOf(item)}
                    />
                  )}
                />
              )}
            </LoadState>
          </ListPane>
        }
        onClose={close}
        coverTitle={detailTitle}
        detail={
          selected && (
            <DetailPane
              key={selected.id}
              header={split && <DetailHeading title={detailTitle} onDismiss={current ? undefined : close} />}
            >
              {children(selected)}
            </DetailPane>
          )
        }
      />
    </MerchantPage>
  );
}
