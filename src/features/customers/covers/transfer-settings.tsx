/*
 * Draws the two halves of the form for moving customers: the fields that say how, to whom and why,
 * and the summary with the button that starts the move. Neither half has state of its own. Both
 * read the assignment object, the fields write back through its change function, and the button
 * runs its action. Once the done count is no longer null, the fields go inert and the summary
 * turns into a progress line.
 */
import { Button, type Choice, Choices, FilterChip, Row, SelectField, Stack, Text, TextField } from '#ui/index.ts';
import {
  ASSIGNMENT_DURATION_KEYS,
  ASSIGNMENT_REASONS,
  type AssignmentMode,
  assignmentReasonChipLabel,
  durationOptionLabel,
  executeButtonLabel,
  summaryTypeLabel,
} from './assignment-labels.ts';
import styles from './covers.module.css';
import type { Assignment } from './use-assignment.ts';

/**
 * The ids are the modes themselves and go into the settings unchanged.
 */
const MODES: Choice<AssignmentMode>[] = [
  { id: 'temp', label: 'Temporary Cover', meta: 'While agent is away', icon: 'umbrella-outline' },
  { id: 'perm', label: 'Permanent Transfer', meta: 'Reassign ownership', icon: 'swap-horizontal-outline' },
];

/** A select takes an empty id for "nothing chosen". */
const POOL = 'pool';

export function TransferSettings({ assignment }: { assignment: Assignment }) {
  // In the assignment an empty destId is the pool, so it is swapped for POOL on its way into the
  // select and back to empty on its way out. With nothing picked, a transfer therefore shows the
  // pool, while a cover passes null and shows the placeholder, since a cover needs a rep.
  const { mode, destId, destinations, reason, duration, change } = assignment;
  // Only a cover shows the duration. The value stays in the settings while hidden, so switching to
  // a transfer and back keeps it.
  const isCover = mode === 'temp';
  return (
    <Stack gap="md" inert={assignment.doneCount !== null}>
      <Choices
        label="Kind of move"
        className={styles.modes}
        options={MODES}
        value={mode}
        onChange={(mode) => change({ mode })}
      />
      <SelectField
        label={isCover ? 'Covered by' : 'New owner'}
        placeholder="Pick a Sales Rep"
        hint={destinations.length === 0 && 'This outlet has no other Sales Rep who could cover.'}
        options={destinations.map(({ userId, displayName }) => ({ id: userId || POOL, label: displayName }))}
        value={destId || (isCover ? null : POOL)}
        onChange={(id) => change({ destId: id === POOL ? '' : id })}
      />
      <Stack gap="sm">
        <TextField label="Reason" placeholder="Optional" value={reason} onChange={(reason) => change({ reason })} />
        <Row wrap gap="sm" role="group" aria-label="Usual reasons">
          {ASSIGNMENT_REASONS.map((preset) => (
            <FilterChip
              key={preset}
              label={assignmentReasonChipLabel(preset)}
              selected={preset === reason}
              onPress={() => change({ reason: preset === reason ? '' : preset })}
            />
          ))}
        </Row>
      </Stack>
      {isCover && (
        <SelectField
          label="Duration"
          hint="Noted with the reason. The cover lasts until somebody ends it."
          options={ASSIGNMENT_DURATION_KEYS.map((id) => ({ id, label: durationOptionLabel(id) }))}
          value={duration}
          onChange={(duration) => change({ duration })}
        />
      )}
    </Stack>
  );
}

export function TransferSummary({ assignment }: { assignment: Assignment }) {
  // With 2 of 5 customers handled the line reads "2 of 5 done". The total is the size of the
  // selection, which tick leaves alone while the action is busy.
  const { mode, summary, selectedIds, doneCount, execute } = assignment;
  return (
    <Stack gap="sm" grow>
      <div>
        <Text as="p" weight="semiBold">
          {summaryTypeLabel(mode)}
        </Text>
        <Text as="p" variant="sm" tone="muted" numeric>
          {doneCount === null ? summary : `${doneCount} of ${selectedIds.size} done`}
        </Text>
      </div>
      <Button
        size="next"
        className={styles.execute}
        title={executeButtonLabel(mode, selectedIds.size)}
        disabled={selectedIds.size === 0}
        loading={doneCount !== null}
        onPress={execute.run}
      />
    </Stack>
  );
}
