/*
 * Shows an import while it runs and what came of it afterwards. The first component draws a
 * counter and a bar from the progress it is given. The second sums up the results and lists them,
 * with the rows that need attention on top.
 */
import type { BulkProgress, BulkPublishSummary } from '#services/catalog/bulk/publish.ts';
import { ListRow, PageStats, ProgressBar, Stack, StatusBadge, Text, VirtualList } from '#ui/index.ts';
import styles from './bulk.module.css';

export const ImportProgress = ({ current, total, lastName }: BulkProgress) => (
  <Stack gap="sm">
    <Text variant="xl" weight="bold" numeric>
      {current} of {total}
    </Text>
    <ProgressBar label="Importing" value={current} max={total} />
    <Text tone="muted" lines={1}>
      {lastName}
    </Text>
    <Text variant="sm" tone="muted">
      Keep this page open. If it closes, import the same file again: no product is made twice.
    </Text>
  </Stack>
);

export function ImportResults({ succeeded, failed, results }: BulkPublishSummary) {
  // Price changes are part of succeeded, so they are taken off to get the imported ones: 10
  // succeeded with 4 repriced shows 6 imported and 4 prices changed.
  const repriced = results.filter(({ ok, isRepriced }) => ok && isRepriced).length;
  // Failed rows sort first, then those that went through with a note, then the rest. The sort is
  // stable and works on a copy, so rows of the same rank keep their order and the summary is not
  // altered.
  const rank = ({ ok, note }: (typeof results)[number]) => (ok ? (note ? 1 : 2) : 0);
  return (
    <>
      <PageStats
        items={[
          { label: 'Imported', value: String(succeeded - repriced) },
          ...(repriced > 0 ? [{ label: 'Prices changed', value: String(repriced) }] : []),
          { label: 'Failed', value: String(failed), tone: failed ? 'danger' : undefined },
        ]}
      />
      <VirtualList
        surface
        className={styles.reasons}
        label="Results"
        rows={results.toSorted((a, b) => rank(a) - rank(b))}
        keyExtractor={({ rowId }) => rowId}
        renderRow={({ name, ok, error, note, isRepriced }) => (
          <ListRow
            title={name || 'Unnamed row'}
            detail={error ?? note}
            trailing={
              <StatusBadge
                label={ok ? (isRepriced ? 'Price changed' : 'Imported') : 'Failed'}
                tone={ok ? (note ? 'warning' : 'neutral') : 'danger'}
              />
            }
          />
        )}
      />
    </>
  );
}
