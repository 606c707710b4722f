/*
 * Draws a searchable list page with optional chips around rows that the caller loads. `LoadState`
 * calls `list` with the loaded rows, which narrows them by chip and then by search through the
 * caller's model, and hands the rest to the table. Search and chip live in the page itself, above
 * `LoadState`, so they outlast a reload of the rows. A denied page shows its reason and neither
 * rows nor dialogs.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { Chips } from '#features/shared/chips.tsx';
import {
  type Column,
  DataTable,
  HelperText,
  type IconName,
  type Loadable,
  LoadState,
  MetaTitle,
  NoResults,
  Obstacle,
  Page,
  type PageProps,
  SearchField,
  Stack,
  usePageTitle,
} from '#ui/index.ts';
import { ALL, filterByChip, filterBySearch, type ListModel, toggleChip } from './list-model.ts';

/**
 * Taken from the component for this very row type, so the props passed through below cannot drift
 * from what `DataTable` accepts.
 */
type Table<Row> = ComponentProps<typeof DataTable<Row>>;

interface FieldListPageProps<Row>
  extends Pick<PageProps, 'title' | 'subtitle' | 'onBack' | 'actions' | 'onRefresh' | 'maxWidth'>,
    Pick<Table<Row>, 'keyExtractor' | 'onRowPress' | 'groups' | 'asCards'> {
  rows: Loadable<readonly Row[]>;
  model: ListModel<Row>;
  initialChip?: string | null;
  searchPlaceholder: string;
  /** The line above the rows. */
  metaTitle?(count: number): string;
  columns: readonly Column<Row>[];
  /** A row on a phone. */
  renderCard(row: Row): ReactNode;
  empty: { icon: IconName; title: string; hint: string };
  /** In place of the usual words for a search that finds nothing. */
  noMatch?: { title: string };
  /** Under the rows, on a phone. */
  phoneHint?: string;
  /** Said in place of the list. */
  denied?: { title?: string; reason: string } | false;
  /** Above the chips. */
  lead?: ReactNode;
  /** Its dialogs. */
  children?: ReactNode;
}

const NO_MATCH = { description: 'Try clearing filters or another search term.' };

/** A list of the road: a table from 768 px, cards below. */
export function FieldListPage<Row>(props: FieldListPageProps<Row>) {
  const { title, subtitle, onBack, actions, onRefresh, maxWidth, rows, model, empty, denied } = props;
  const { columns, renderCard, keyExtractor, onRowPress, groups, asCards } = props;
  const label = usePageTitle(title);
  const [search, setSearch] = useState('');
  // Read on the first render; a later change of `initialChip` does not move the choice. Null means
  // all rows.
  const [chip, setChip] = useState(props.initialChip ?? ALL);

  // Stands below the hooks, because React needs the same hooks in the same order on each render,
  // denied or not.
  if (denied) {
    return (
      <Page title={title} onBack={onBack}>
        <Obstacle icon="lock-closed-outline" title={denied.title ?? 'No access'} reason={denied.reason} />
      </Page>
    );
  }

  // Goes back to all rows, not to `initialChip`: a page opened on a chip that matches nothing
  // would otherwise stay empty.
  function clear() {
    setSearch('');
    setChip(ALL);
  }

  function list(all: readonly Row[]) {
    const shown = filterBySearch(model, filterByChip(model, all, chip), search);
    // Chip counts ignore the search and the chosen chip. With 10 rows, 4 of them under a chip,
    // that chip says 4 even when a search leaves 1 row, while `metaTitle` is given the 1.
    const chips = model.chips?.map((one) => ({ ...one, count: filterByChip(model, all, one.id).length }));
    return (
      <Stack gap="md">
        {chips && <Chips label="Show" options={chips} value={chip} onChange={(id) => setChip(toggleChip(chip, id))} />}
        {shown.length === 0 ? (
          <NoResults {...(props.noMatch ?? NO_MATCH)} onClear={clear} />
        ) : (
          <>
            {props.metaTitle && <MetaTitle>{props.metaTitle(shown.length)}</MetaTitle>}
            <DataTable<Row>
              variant="list"
              label={label}
              rows={shown}
              columns={columns}
              renderCard={renderCard}
              keyExtractor={keyExtractor}
              onRowPress={onRowPress}
              groups={groups}
              asCards={asCards}
            />
            {props.phoneHint && (
              <HelperText as="p" align="center" className="phone-only">
                {props.phoneHint}
              </HelperText>
            )}
          </>
        )}
      </Stack>
    );
  }

  return (
    <Page
      title={title}
      subtitle={subtitle}
      onBack={onBack}
      actions={actions}
      maxWidth={maxWidth}
      onRefresh={onRefresh ?? rows.reload}
      toolbar={
        Boolean(rows.data?.length) && (
          <SearchField value={search} onChange={setSearch} placeholder={props.searchPlaceholder} />
        )
      }
    >
      {props.lead}
      <LoadState of={rows} empty={<Obstacle icon={empty.icon} title={empty.title} reason={empty.hint} />}>
        {list}
      </LoadState>
      {props.children}
    </Page>
  );
}
