import type { ReactNode } from 'react';
import { errorMessage } from '#lib/values.ts';
import { Banner } from '../controls/banner.tsx';
import { Button } from '../controls/button.tsx';
import { Placeholder, type PlaceholderProps } from '../lists/placeholder.tsx';
import { EmptyState, Obstacle } from './empty-state.tsx';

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
  children(data: Data): ReactNode;
}

const hasNoRows = (data: unknown) => Array.isArray(data) && data.length === 0;

/** The four states of a read: loading, empty, failed, needs a network. Rows already shown stay, under a banner. */
export function LoadState<Data>({ of, empty, isEmpty = hasNoRows, shape, skeleton, children }: LoadStateProps<Data>) {
  const { data, error, needsNetwork } = of;
  const tryAgain = (
    <Button size="sm" variant="secondary" title="Try again" onPress={() => void (of.tryAgain ?? of.reload)()} />
  );

  if (data === undefined) {
    if (needsNetwork) {
      return (
        <div role="status">
          <Obstacle icon="cloud-offline-outline" title="You are offline" reason="Connect to the internet to see this.">
            {error && tryAgain}
          </Obstacle>
        </div>
      );
    }
    if (!error) return skeleton ?? <Placeholder of={shape} />;
    return (
      <div role="alert">
        <Obstacle icon="alert-circle-outline" title="Could not load this" reason={errorMessage(error)}>
          {tryAgain}
        </Obstacle>
      </div>
    );
  }

  const nothing = typeof empty === 'string' ? <EmptyState title={empty} /> : empty;
  return (
    <>
      {needsNetwork && <Banner icon="cloud-offline-outline">You are offline. This may be out of date.</Banner>}
      {error && !needsNetwork && (
        <Banner tone="danger" action={tryAgain}>
          {errorMessage(error)}
        </Banner>
      )}
      {nothing && isEmpty(data) ? nothing : children(data)}
    </>
  );
}
