/*
 * Shows the ways to tell how things stand: banners, progress, failed or offline loading,
 * placeholders and discs. It keeps no state; each value is fixed here, and dismissing the first
 * banner does nothing.
 */
import { UserError } from '#lib/user-error.ts';
import {
  Banner,
  IconDisc,
  LoadState,
  OfflineNotice,
  Placeholder,
  ProgressBar,
  ProgressRing,
  Skeleton,
  Spinner,
} from '../../index.ts';
import { Columns, Line, Specimen } from '../specimen.tsx';

/**
 * A read that has no data, is not loading and has not failed. The specimens below spread it and
 * set one thing more, an error or the need for a network, so each shows a single cause.
 */
const UNREAD = { data: undefined, loading: false, error: null, reload() {} };

/**
 * The children of `LoadState` are functions that return null, as there is no data to draw. The
 * ring's "3/5" is written apart from its `value` and `max`, so the three have to be changed
 * together.
 */
export default function Standing() {
  return (
    <Specimen title="How things stand" about="Offline is normal here: say it once, calmly, and let the work go on.">
      <Columns>
        <Banner title="10 cartons are on their way" onDismiss={() => {}}>
          Instant noodles 70 g, from Oforikrom Store
        </Banner>
        <OfflineNotice when>Connect to receive stock.</OfflineNotice>
        <Banner tone="success" title="All sales are uploaded" />
        <Banner tone="warning" title="Cheque 004512 is due tomorrow">
          Asuoyeboah School Canteen, ₵2,280.00
        </Banner>
        <Banner tone="danger" title="Read-only">
          Been offline a while — view only. Reconnect to sync and resume.
        </Banner>
      </Columns>
      <Columns>
        <ProgressBar label="Downloading products" value={38} max={61} />
        <ProgressBar label="Preparing" value={null} />
      </Columns>
      <Columns>
        <LoadState of={{ ...UNREAD, error: new UserError('Our servers are temporarily unavailable.') }}>
          {() => null}
        </LoadState>
        <LoadState of={{ ...UNREAD, needsNetwork: true }}>{() => null}</LoadState>
      </Columns>
      <Columns>
        {(['list', 'table', 'form', 'figures chart', 'cards'] as const).map((shape) => (
          <Placeholder key={shape} of={shape} />
        ))}
      </Columns>
      <Line>
        <ProgressRing label="Visits made" value={3} max={5} tone="success">
          3/5
        </ProgressRing>
        <Spinner label="Loading" />
        <Skeleton round width={36} height={36} />
        <Skeleton width={160} />
      </Line>
      <Line>
        <IconDisc icon="storefront-outline" />
        <IconDisc icon="checkmark" size={56} tone="success" />
        <IconDisc icon="trash-outline" size={64} tone="danger" />
      </Line>
    </Specimen>
  );
}
