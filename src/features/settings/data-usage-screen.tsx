/*
 * Reports how much this device has exchanged with the cloud in a chosen period: in total, by
 * purpose and by day. A chip sets `range`, the local query reads again, and `LoadState` hands the
 * result to `UsageReport`. The shared text is made from the same report object, so its figures
 * match the screen, with the outlet and details of the device added.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatBusinessDate, formatBusinessDates } from '#lib/calendar/index.ts';
import { counted, numberText } from '#lib/quantity.ts';
import { errorMessage } from '#lib/values.ts';
import { shareText } from '#platform/share.ts';
import { NETWORK_USAGE_RETENTION_DAYS, readNetworkUsage, type Usage } from '#services/settings/network-usage.ts';
import { formatBytes } from '#services/support/device-storage.ts';
import { collectSupportEnvironment, formatSupportEnvironmentLines } from '#services/support/environment.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Button,
  Card,
  FilterChip,
  FORM_SCREEN_SETTINGS_MAX_WIDTH,
  KeyValueList,
  LoadState,
  Page,
  PageStats,
  Row,
  Section,
  Stack,
  showErrorToast,
  Text,
  useAction,
} from '#ui/index.ts';

/**
 * Follows the reader's return type without unwrapping a promise, so `readNetworkUsage` has to stay
 * synchronous for this type to fit.
 */
type Report = ReturnType<typeof readNetworkUsage>;

/**
 * The keys are handed to `readNetworkUsage` as they are, and their order here is the order of the
 * chips. The label for `all` names the retention, because that is as far back as the records go.
 */
const RANGES = { today: 'Today', '7d': '7 days', '30d': '30 days', all: `${NETWORK_USAGE_RETENTION_DAYS} days` };

/**
 * Adds the bytes before formatting, so rounding happens once and not in both parts.
 */
const total = ({ sent, received }: Usage) => formatBytes(sent + received);

/**
 * The report, its kinds and its days all carry these three counts, so one function words them
 * alike on the screen and in the shared text.
 */
const inDetail = ({ sent, received, requests }: Usage) =>
  `${formatBytes(sent)} up · ${formatBytes(received)} down · ${counted(requests, 'request')}`;

/**
 * Writes one line each for outlet and period, then the kinds, the days and the environment. With 3
 * kinds and 7 days that makes 12 lines before the environment. The store is read with `getState`
 * because this runs outside a render, where a hook is not allowed.
 */
async function textOf(report: Report): Promise<string> {
  return [
    `Outlet: ${useAuthStore.getState().selectedStore?.name ?? 'none'}`,
    `${formatBusinessDates(report.from, report.to)}: ${inDetail(report)}`,
    ...report.kinds.map((usage) => `${usage.kind}: ${inDetail(usage)}`),
    ...report.days.map((usage) => `${usage.day}: ${inDetail(usage)}`),
    ...formatSupportEnvironmentLines(await collectSupportEnvironment()),
  ].join('\n');
}

async function share(report: Report): Promise<void> {
  try {
    // The text is passed as a promise and not awaited first, so `shareText` is called before the
    // environment has been collected.
    await shareText('Tavo POS Data Usage', textOf(report));
  } catch (error) {
    // The error ends here as a toast, so `sharing` finishes normally and the button can be pressed
    // again.
    showErrorToast(errorMessage(error, 'Could not share the report'));
  }
}

function UsageReport({ report }: { report: Report }) {
  const sharing = useAction(() => share(report));
  // The keys are the labels on the screen, and their order is the order of the figures.
  const metrics = {
    Total: total(report),
    Requests: numberText(report.requests),
    Uploaded: formatBytes(report.sent),
    Downloaded: formatBytes(report.received),
  };
  // Must stay below `useAction`, since hooks have to run in the same order on every render. An
  // empty period shows this sentence alone, without a share button.
  if (report.requests === 0) return <Text tone="muted">This device has exchanged nothing in this period.</Text>;
  // The card of a day names `kinds[0]` as most of its traffic, which relies on the report listing
  // the largest kind first.
  return (
    <>
      <Section title="This device" hint={formatBusinessDates(report.from, report.to)}>
        <PageStats items={Object.entries(metrics).map(([label, value]) => ({ label, value }))} />
      </Section>
      <Section title="What it was for">
        <Card>
          <KeyValueList items={report.kinds.map((usage) => ({ label: usage.kind, value: total(usage) }))} />
        </Card>
      </Section>
      <Button
        variant="secondary"
        icon="share-outline"
        title="Share report"
        loading={sharing.busy}
        onPress={sharing.run}
      />
      <Section title="By day">
        <Stack gap="sm">
          {report.days.map((usage) => (
            <Card key={usage.day}>
              <Row justify="space-between">
                <Text weight="semiBold">{formatBusinessDate(usage.day)}</Text>
                <Text weight="semiBold" numeric>
                  {total(usage)}
                </Text>
              </Row>
              <Text as="div" variant="sm" tone="muted">
                {inDetail(usage)}
              </Text>
              <Text as="div" variant="sm" tone="muted">
                Most of it: {usage.kinds[0]?.kind}
              </Text>
            </Card>
          ))}
        </Stack>
      </Section>
    </>
  );
}

export function DataUsageScreen() {
  const [range, setRange] = useState('7d');
  // The async wrapper gives the query a promise and turns a throw of the reader into a rejection.
  // `range` is in the list so that a chip causes a new read.
  const report = useLocalQuery(async () => readNetworkUsage(range), [range]);
  return (
    <Page maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH} onBack={useSafeBackHandler()} onRefresh={report.reload}>
      <Stack gap="xs">
        <Text>What this device has sent to and fetched from the cloud.</Text>
        <Text variant="sm" tone="muted">
          An estimate, before compression. Pictures, live events and app updates are not counted, so your network's bill
          will differ.
        </Text>
      </Stack>
      <Row wrap gap="sm">
        {Object.entries(RANGES).map(([key, label]) => (
          <FilterChip key={key} label={label} selected={key === range} onPress={() => setRange(key)} />
        ))}
      </Row>
      <LoadState of={report}>{(report) => <UsageReport report={report} />}</LoadState>
    </Page>
  );
}
