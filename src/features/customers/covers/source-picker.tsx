/*
 * Shows whose customers are being picked from as a pressable trigger and lets the user change that
 * in a searchable sheet. The roster becomes one list of entries, the search narrows it, and what
 * remains is drawn as rows. A single state value, the search text, also decides whether the sheet
 * is open. The choice itself stays with the caller, who hears of it through the callback and hands
 * it back as the current source.
 */
import { useState } from 'react';
import type { AssignmentRep } from '#services/customers/books/assignment.ts';
import { type OwnerFilter, ownerFilterKey } from '#services/customers/books/rows.ts';
import {
  Avatar,
  Icon,
  IconDisc,
  ListRow,
  type Loadable,
  LoadState,
  NoResults,
  Pressable,
  Row,
  SearchField,
  Sheet,
  Stack,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import {
  ALL_SOURCES_LABEL,
  matchesAssignmentSourceSearch,
  sourceDisplayName,
  sourceFromOwnerId,
  sourceTriggerSub,
  sourceTriggerTitle,
} from './assignment-labels.ts';
import styles from './covers.module.css';
import type { Roster } from './use-assignment.ts';

/**
 * The rep is set only on entries built from one, so the two collective entries show neither a
 * status badge nor a covering figure.
 */
interface SourceEntry {
  source: OwnerFilter;
  shops: number;
  rep?: AssignmentRep;
}

/**
 * The collective entries come before the reps, so a roster of 2 reps gives 4 entries even if the
 * pool is empty.
 */
const entriesOf = ({ reps, poolCount, totalCount }: Roster): SourceEntry[] => [
  { source: { kind: 'all' }, shops: totalCount },
  { source: { kind: 'pool' }, shops: poolCount },
  ...reps.map((rep) => ({ source: sourceFromOwnerId(rep.userId), shops: rep.bookCount, rep })),
];

function SourceAvatar({ source, name }: { source: OwnerFilter; name: string }) {
  if (source.kind === 'owner') return <Avatar name={name} seed={source.ownerUserId} size={34} />;
  return <IconDisc icon={source.kind === 'all' ? 'people-outline' : 'storefront-outline'} size={34} />;
}

const Count = ({ label, value, highlight }: { label: string; value: string | number; highlight?: boolean }) => (
  <Stack gap={0} align="flex-end">
    <Text numeric weight="semiBold" tone={highlight ? 'primary' : undefined}>
      {value}
    </Text>
    <Text variant="xs" tone="muted">
      {label}
    </Text>
  </Stack>
);

interface SourcePickerProps {
  source: OwnerFilter;
  roster: Loadable<Roster>;
  disabled: boolean;
  onChoose(source: OwnerFilter): void;
}

export function SourcePicker({ source: current, roster, disabled, onChoose }: SourcePickerProps) {
  // Null means closed, an empty string means open with nothing typed. Treating the two alike would
  // keep the sheet from opening, since the trigger sets the empty string.
  const [search, setSearch] = useState<string | null>(null);
  // The trigger is drawn before the roster has loaded, so until then names are looked up in an
  // empty list.
  const reps = roster.data?.reps ?? [];
  const nameOf = (source: OwnerFilter) => sourceDisplayName(source, reps, ALL_SOURCES_LABEL);

  function renderEntry({ source, shops, rep }: SourceEntry) {
    // Sources are objects and are built anew for the list, so they are compared by key and not by
    // identity.
    const isCurrent = ownerFilterKey(source) === ownerFilterKey(current);
    return (
      <ListRow
        key={ownerFilterKey(source)}
        leading={<SourceAvatar source={source} name={nameOf(source)} />}
        title={nameOf(source)}
        titleBadge={
          (rep?.hasLeft || rep?.onLeave) && <StatusBadge tone="warning" label={rep.hasLeft ? 'Left' : 'Leave'} />
        }
        subtitle={sourceTriggerSub(source)}
        middle={
          <Row gap="md">
            {rep && (
              <Count
                label="Covering"
                value={rep.coveringCount && `+${rep.coveringCount}`}
                highlight={rep.coveringCount > 0}
              />
            )}
            <Count label="Shops" value={shops} />
          </Row>
        }
        selected={isCurrent}
        onPress={() => {
          // Pressing the current source only closes the sheet. A handler that drops the selection,
          // as chooseSource in useAssignment does, is thus not run for nothing.
          if (!isCurrent) onChoose(source);
          setSearch(null);
        }}
      />
    );
  }

  return (
    <>
      <Pressable className={styles.source} aria-haspopup="dialog" disabled={disabled} onPress={() => setSearch('')}>
        <SourceAvatar source={current} name={nameOf(current)} />
        <Stack grow gap={0}>
          <Text variant="sm" weight="bold" lines={2}>
            {sourceTriggerTitle(current, reps)}
          </Text>
          <Text variant="sm">{sourceTriggerSub(current)}</Text>
        </Stack>
        <Icon name="chevron-down" size={16} />
      </Pressable>
      <Sheet visible={search !== null} title="Whose customers?" onClose={() => setSearch(null)}>
        <SearchField washed placeholder="Search Sales Reps" value={search ?? ''} onChange={setSearch} />
        <div className={styles.sources}>
          <LoadState of={roster}>
            {(data) => {
              // The match is given the same name the row has as its title, so rows are searched by
              // what the user reads.
              const found = entriesOf(data).filter(({ source }) =>
                matchesAssignmentSourceSearch(source, nameOf(source), search ?? ''),
              );
              return found.length > 0 ? found.map(renderEntry) : <NoResults title="No Sales Rep matches." />;
            }}
          </LoadState>
        </div>
      </Sheet>
    </>
  );
}
