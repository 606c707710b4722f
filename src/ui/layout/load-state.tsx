import type { ReactNode } from 'react';
import { errorMessage } from '#lib/values.ts';
import { Banner } from '../controls/banner.tsx';
import { Button } from '../controls/button.tsx';
import { Text } from '../controls/text.tsx';
import { Placeholder, type PlaceholderProps } from '../lists/placeholder.tsx';
import { EmptyState, Obstacle } from './empty-state.tsx';
import { OFFLINE_ICON, OFFLINE_TITLE, OfflineNotice } from './offline-notice.tsx';
import { useSaidOnce } from './said-once.tsx';

const NOT_LOADED = 'Could not load this';
const NEEDS_NETWORK = 'Connect to the internet to see this.';

/** What `useLocalQuery` and `useCloudQuery` return. */
export interface Loadable<Data> {
  data: Data | undefined;
  loading: boolean;
  error: Error | null;
  needsNetwork?: boolean;
  reload(): unknown;
  /** What "Try again" does, where that is more than a reload. */
  tryAgain?(): unknown;
}

interface LoadStateProps<Data> {
  of: Loadable<Data>;
  /** A title, or an `EmptyState`. Without it, the children draw an empty answer too. */
  empty?: ReactNode;
  /** By default: an array without rows. */
  isEmpty?(data: Data): boolean;
  /** Of what comes: a list, unless it is named. */
  shape?: PlaceholderProps['of'];
  /** Where none of the kit's placeholders fits. */
  skeleton?: ReactNode;
  /** What a failure is headed with. */
  failureTitle?: string;
  /** What the page needs the network for, in a sentence of its own. */
  offlineReason?: string;
  children(data: Data): ReactNode;
}

const hasNoRows = (data: unknown) => Array.isArray(data) && data.length === 0;

const failureOf = ({ error, needsNetwork }: Loadable<unknown>) =>
  error && !needsNetwork ? errorMessage(error) : undefined;

const TryAgain = ({ onPress }: { onPress(): void }) => (
  <Button size="sm" variant="secondary" title="Try again" onPress={onPress} />
);

type TroubleProps = Pick<LoadStateProps<unknown>, 'failureTitle' | 'offlineReason'> & { of: Loadable<unknown> };

function Missing({ of, failureTitle = NOT_LOADED, offlineReason = NEEDS_NETWORK }: TroubleProps) {
  const failure = failureOf(of);
  const { saysIt, tryAgain } = useSaidOnce(failure ?? OFFLINE_TITLE, of.tryAgain ?? of.reload);
  if (!saysIt) {
    return (
      <Text as="p" tone="muted" data-nothing>
        {failure ? `${failureTitle}.` : offlineReason}
      </Text>
    );
  }
  return (
    <div role={failure ? 'alert' : 'status'}>
      <Obstacle
        icon={failure ? 'alert-circle-outline' : OFFLINE_ICON}
        title={failure ? failureTitle : OFFLINE_TITLE}
        reason={failure ?? offlineReason}
      >
        {of.error && <TryAgain onPress={tryAgain} />}
      </Obstacle>
    </div>
  );
}

/** Over what was read before and stays, such as a form: that it could not be read anew. */
export function ReadNotice({ of, failureTitle }: TroubleProps) {
  const failure = failureOf(of);
  const { saysIt, tryAgain } = useSaidOnce(failure, of.tryAgain ?? of.reload);
  if (of.needsNetwork) return <OfflineNotice when />;
  if (!saysIt) return null;
  return (
    <Banner tone="danger" title={failureTitle} action={<TryAgain onPress={tryAgain} />}>
      {failure}
    </Banner>
  );
}

/** The four states of a read: loading, empty, failed, needs a network. Rows already shown stay, under a notice. */
export function LoadState<Data>(props: LoadStateProps<Data>) {
  const { of, empty, isEmpty = hasNoRows, shape, skeleton, failureTitle, offlineReason, children } = props;
  const { data } = of;
  if (data === undefined)
    return of.needsNetwork || of.error ? (
      <Missing of={of} failureTitle={failureTitle} offlineReason={offlineReason} />
    ) : (
      (skeleton ?? <Placeholder of={shape} />)
    );
  const nothing = typeof empty === 'string' ? <EmptyState title={empty} /> : empty;
  return (
    <>
      <ReadNotice of={of} failureTitle={failureTitle} />
      {nothing && isEmpty(data) ? nothing : children(data)}
    </>
  );
}
