/*
 * Catches errors thrown while a part of the app is drawn and shows a page in its place.
 * ErrorBoundary sorts the error: a script that never arrived needs a reload of the whole page,
 * while anything else may be drawn again in place. It hands that choice to ErrorPage, which words
 * the message and offers the retry.
 */
import { Component, type ReactNode } from 'react';
import { reportOf } from '#lib/attempt.ts';
import { getCachedNetworkStatus } from '#platform/network.ts';
import { captureObservabilityException } from '#services/support/observability.ts';
import { Button, EmptyState, Row } from '#ui/index.ts';
import { CentredPage } from './waiting-page.tsx';

interface ErrorPageProps {
  /**
   * Left out or undefined, the button reloads the page. ErrorBoundary relies on this when it
   * passes undefined.
   */
  onRetry?(): void;
  /** A part of the screen never reached this device. */
  isMissing?: boolean;
}

const FAILED = { icon: 'alert-circle-outline', title: 'This screen could not be shown', advice: '' } as const;
const NEVER_FETCHED = {
  icon: 'cloud-offline-outline',
  title: 'This screen needs a connection the first time',
  advice: 'It is not on this device yet. Connect to the internet, then try again. ',
} as const;
const REPLACED = {
  icon: 'cloud-download-outline',
  title: 'This screen could not be loaded',
  advice: 'Tavo POS may just have been updated. Try again to get the new version. ',
} as const;

export function ErrorPage({ onRetry = () => location.reload(), isMissing }: ErrorPageProps) {
  // Read once per drawing and not followed: the text does not change by itself when the connection
  // comes back.
  const missing = getCachedNetworkStatus().isOnline ? REPLACED : NEVER_FETCHED;
  const { icon, title, advice } = isMissing ? missing : FAILED;
  return (
    <CentredPage>
      <div role="alert">
        <EmptyState icon={icon} title={title}>
          <p className="muted">{advice}Your sales are safe on this device.</p>
          <Row gap="sm" justify="center" wrap>
            <Button title="Try again" onPress={onRetry} />
            <Button variant="outline" title="Back to start" onPress={() => location.assign('/')} />
          </Row>
        </EmptyState>
      </div>
    </CentredPage>
  );
}

interface ErrorBoundaryProps {
  children: ReactNode;
  /** When it changes, the children get another try. */
  resetKey?: unknown;
  /** In place of the error page. */
  fallback?: ReactNode;
}

/** Each browser says in its own words that a part of the screen did not arrive. React asks for it only once. */
const MISSING_FILE = /dynamically imported module|importing a module|unable to preload/i;

export class ErrorBoundary extends Component<ErrorBoundaryProps> {
  override state = { failed: false, needsReload: false };

  /**
   * "Failed to fetch dynamically imported module: /map.js" matches and asks for a reload; "x is
   * not a function" does not and can be retried in place.
   */
  static getDerivedStateFromError(error: unknown) {
    return { failed: true, needsReload: MISSING_FILE.test(reportOf(error)) };
  }

  override componentDidCatch(error: unknown) {
    captureObservabilityException(error, { source: 'error-boundary' });
  }

  /**
   * The comparison with the previous key keeps this from looping, as the retry itself causes
   * another update with the same key. Keys are compared by identity, so an object built at each
   * drawing would retry every time.
   */
  override componentDidUpdate(previous: ErrorBoundaryProps) {
    if (this.state.failed && previous.resetKey !== this.props.resetKey) this.retry();
  }

  /**
   * An arrow function, because it is handed to ErrorPage and called there without its object.
   */
  retry = () => this.setState({ failed: false });

  /**
   * Only an undefined fallback gives way to the error page; null draws nothing.
   */
  override render() {
    const { failed, needsReload } = this.state;
    const {
      children,
      fallback = <ErrorPage onRetry={needsReload ? undefined : this.retry} isMissing={needsReload} />,
    } = this.props;
    return failed ? fallback : children;
  }
}
