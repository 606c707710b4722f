/*
 * Lists the packing pages that match the filters and, on a wide layout, opens one beside the list.
 * Search text, statuses, progress and date preset live in the packing store, where the popover,
 * the quick chips and the search field all write; `usePackingQueue` supplies the resulting pages.
 * The screen itself remembers only which page is open. Choosing a row changes that page in the
 * split layout and goes to the page's own route otherwise.
 */
import { useState } from 'react';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { counted } from '#lib/quantity.ts';
import { router } from '#platform/navigation.ts';
import {
  getPackingPageProgress,
  PACKING_LIST_STATUS_KEYS,
  type PackingPage,
} from '#services/sales/fulfillment/packing/pages.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import {
  Avatar,
  Button,
  Checkbox,
  EmptyState,
  FilterChip,
  HorizontalCarouselScrollView,
  IntervalSelect,
  intervalSelectOptions,
  ListPane,
  ListRow,
  LoadState,
  Popover,
  SearchField,
  Stack,
  Text,
  VirtualList,
} from '#ui/index.ts';
import { QueueFrame, useQueueSplit } from '../queue-frame.tsx';
import { PackingDetailBody } from './packing-detail-body.tsx';
import {
  PACKING_LIST_DATE_PRESETS,
  PACKING_LIST_PROGRESS_CHIPS,
  togglePackingStatusFilter,
  usePackingStore,
} from './packing-store.ts';
import { usePackingQueue } from './use-packing-queue.ts';

const PACKING_LIST_EMPTY_COPY =
  'No packing lists for these filters. Status defaults to Packing — open Filters to include Packed or widen the date.';

/**
 * Taken from the store directly, so it can be called outside a hook. Callers pass only the field
 * they change and rely on the others being kept.
 */
const setFilters = usePackingStore.setState;

/**
 * Edits the same `preset` as the quick chips, so a choice made in either place shows in both.
 */
function Filters() {
  // Statuses are a list in which several can be active at once; each checkbox adds or removes its
  // own.
  const { statuses, preset } = usePackingStore();
  return (
    <Popover
      label="Filters"
      align="end"
      trigger={<Button title="Filters" icon="options-outline" size="chrome" variant="secondary" />}
    >
      <Stack gap="sm" padding="sm">
        {PACKING_LIST_STATUS_KEYS.map((key) => (
          <Checkbox
            key={key}
            label={fulfillmentStatusLabel(key)}
            checked={statuses.includes(key)}
            onChange={() => setFilters({ statuses: togglePackingStatusFilter(statuses, key) })}
          />
        ))}
        <IntervalSelect
          selectedId={preset}
          options={intervalSelectOptions(PACKING_LIST_DATE_PRESETS)}
          onSelect={(preset) => setFilters({ preset })}
        />
      </Stack>
    </Popover>
  );
}

/**
 * The two groups of chips behave differently. A progress chip selects its value and pressing it
 * again changes nothing, while pressing the selected date chip goes back to 'all'. The first date
 * preset gets no chip here, though the popover offers it.
 */
function QuickFilters() {
  const { progress, preset } = usePackingStore();
  return (
    <HorizontalCarouselScrollView role="group" aria-label="Filter packing lists">
      {PACKING_LIST_PROGRESS_CHIPS.map(({ id, label }) => (
        <FilterChip key={id} label={label} selected={id === progress} onPress={() => setFilters({ progress: id })} />
      ))}
      {intervalSelectOptions(PACKING_LIST_DATE_PRESETS.slice(1)).map(({ id, label }) => (
        <FilterChip
          key={id}
          label={label}
          icon="calendar-outline"
          selected={id === preset}
          onPress={() => setFilters({ preset: id === preset ? 'all' : id })}
        />
      ))}
    </HorizontalCarouselScrollView>
  );
}

export function PackingListScreen() {
  const queue = usePackingQueue();
  const search = usePackingStore((state) => state.search);
  const isSplit = useQueueSplit();
  // Null until a page has been picked or arrives, and again after completing a page that none
  // follows.
  const [openId, setOpenId] = useState<string | null>(null);
  // Falls back to the first page when nothing is chosen or the chosen page has left the queue, for
  // example through a filter change. The state update below runs during render; it settles at once
  // because the ids are equal on the next pass.
  const open = queue.getPageById(openId) ?? queue.pages[0];
  // Held from the start, so that a page that arrives later does not take the place of the one in hand.
  if (open && open.id !== openId) setOpenId(open.id);

  // Selection is marked only in the split layout, since without it no page stands open beside the
  // list.
  function renderRow(page: PackingPage) {
    const { packed, total, ready, queued, inProgress } = getPackingPageProgress(page, queue.checklist);
    // The first that applies wins: ready, then in progress, then queued. A page with 2 of 5 lines
    // ticked that is in progress shows 'In progress' and 2/5; one with none of the three shows its
    // statuses and no count.
    const standing = (ready && 'Ready') || (inProgress && 'In progress') || (queued && 'Queued');
    return (
      <ListRow
        leading={<Avatar name={page.customer} seed={page.id} sign={walkInSign(page.customer)} />}
        title={page.customer}
        subtitle={`${page.institution} · ${counted(page.orders.length, 'order')}`}
        value={standing ? `${packed}/${total}` : undefined}
        note={standing || page.statuses.join(', ')}
        noteTone={ready ? 'success' : undefined}
        selected={isSplit && page.id === open?.id}
        onPress={() =>
          isSplit ? setOpenId(page.id) : router.push({ pathname: '/packing/[id]', params: { id: page.id } })
        }
      />
    );
  }

  // Shown when the orders have loaded but the filters leave no page, which is why it is tested on
  // `pages` and not on the orders.
  const nothing = (
    <EmptyState icon="cube-outline" title="Nothing to pack">
      <Text as="p" variant="sm" tone="muted">
        {PACKING_LIST_EMPTY_COPY}
      </Text>
    </EmptyState>
  );
  // The detail is keyed by page id, so moving to another page starts a fresh form with its own
  // delivery day. `setOpenId` also serves as the completion handler: a next page opens directly,
  // and null leads back to the first page in the list. With no pages at all, the pane points to
  // the warehouse instead.
  return (
    <QueueFrame
      toolbar={
        <SearchField
          data-wants-codes
          placeholder="Search packing lists"
          value={search}
          onChange={(search) => setFilters({ search })}
        />
      }
      actions={<Filters />}
      top={<QuickFilters />}
      list={
        <ListPane>
          <LoadState of={queue.orders} empty={nothing} isEmpty={() => queue.pages.length === 0}>
            {() => <VirtualList label="Packing lists" rows={queue.pages} renderRow={renderRow} />}
          </LoadState>
        </ListPane>
      }
      detail={
        open && (
          <PackingDetailBody
            key={open.id}
            page={open}
            queue={queue}
            onNavigatePage={setOpenId}
            onCompleted={setOpenId}
          />
        )
      }
      emptyDetail={
        <EmptyState
          icon="checkbox-outline"
          title="Orders arrive here once their batch is picked"
          actionLabel="Open Warehouse"
          onAction={() => router.push('/warehouse-list-report')}
        />
      }
    />
  );
}
