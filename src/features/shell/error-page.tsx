import { Component, type ReactNode } from 'react';
import { captureObservabilityException } from '#services/support/observability.ts';
import { Button, EmptyState, Row } from '#ui/index.ts';
import { CentredPage } from './waiting-page.tsx';

export function ErrorPage({ onRetry = () => location.reload() }: { onRetry?: () => void }) {
  return (
    <CentredPage>
      <div role="alert">
        <EmptyState icon="alert-circle-outline" title="This screen could not be shown">
          <p className="muted">Your sales are safe on this device.</p>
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

export class ErrorBoundary extends Component<ErrorBoundaryProps> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown) {
    captureObservabilityException(error, { source: 'error-boundary' });
  }

  override componentDidUpdate(previous: ErrorBoundaryProps) {
    if (this.state.failed && previous.resetKey !== this.props.resetKey) this.retry();
  }

  retry = () => this.setState({ failed: false });

  override render() {
    const { children, fallback = <ErrorPage onRetry={this.retry} /> } = this.props;
    return this.state.failed ? fallback : children;
  }
}
