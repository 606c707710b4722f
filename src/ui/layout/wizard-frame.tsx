import { type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../controls/button.tsx';
import { cx } from '../cx.ts';
import { FormScreenLayout } from './form-screen.tsx';
import { PageHeader, type PageHeaderProps } from './page-header.tsx';
import { type Step, Steps } from './steps.tsx';
import styles from './wizard-frame.module.css';

interface WizardFrameProps<Key extends string> extends PageHeaderProps {
  /** A `disabled` step cannot be returned to. */
  steps: readonly Step<Key>[];
  current: Key;
  /** Back, or a press on an earlier step. The header's `onBack` leaves the wizard. */
  onStep(key: NoInfer<Key>): void;
  /** Next, or Enter in a field. It checks the step and moves on. */
  onNext(): void;
  nextLabel?: string;
  nextDisabled?: boolean;
  /** Offers Skip. */
  onSkip?(): void;
  /** While it saves, the step cannot be left. */
  busy?: boolean;
  /** The step's label by default. */
  heading?: string;
  /** What the answers come to so far: beside the step, or under it on a phone. Null keeps its place empty. */
  summary?: ReactNode;
  children: ReactNode;
}

/** A task in several steps. The screen keeps the step and the answers. */
export function WizardFrame<Key extends string>(props: WizardFrameProps<Key>) {
  const { steps, current, onStep, onNext, nextLabel = 'Next', nextDisabled, onSkip, busy, ...rest } = props;
  const { heading, summary, children, ...header } = rest;
  const at = steps.findIndex(({ key }) => key === current);
  const previous = steps.findLast((step, index) => index < at && !step.disabled);

  const title = useRef<HTMLHeadingElement>(null);
  const shown = useRef(current);
  // The focus leaves Next, so that a second Enter does not pass the new step unread.
  useEffect(() => {
    if (shown.current === current) return;
    shown.current = current;
    title.current?.scrollIntoView({ block: 'nearest' });
    if (!title.current?.parentElement?.contains(document.activeElement)) title.current?.focus();
  }, [current]);

  const clickedOn = useRef(current);
  /** The second half of a double click would answer a step that nobody has seen. */
  function dropLateClick(event: MouseEvent) {
    if (event.detail > 1 && clickedOn.current !== current) event.preventDefault();
    else clickedOn.current = current;
  }

  return (
    <FormScreenLayout
      maxWidth={summary === undefined ? undefined : 1040}
      onSubmit={() => busy || nextDisabled || onNext()}
      header={
        <div className={styles.head}>
          <PageHeader keepSubtitle {...header} onBack={header.onBack && (() => busy || header.onBack?.())} />
          <Steps
            label="Steps"
            current={current}
            steps={steps.map((step, index) => ({ ...step, disabled: step.disabled || busy || index >= at }))}
            onSelect={onStep}
          />
        </div>
      }
      footer={
        <>
          {previous && (
            <Button
              size="lg"
              variant="secondary"
              title="Back"
              className={styles.back}
              disabled={busy}
              onPress={() => onStep(previous.key)}
            />
          )}
          {onSkip && <Button size="lg" variant="ghost" title="Skip" disabled={busy} onPress={onSkip} />}
          <Button
            size="lg"
            type="submit"
            className={styles.next}
            title={nextLabel}
            disabled={nextDisabled}
            loading={busy}
            onClick={dropLateClick}
          />
        </>
      }
    >
      <div className={cx(styles.panes, summary !== undefined && styles.split)}>
        <div key={current} className={styles.step}>
          <h2 ref={title} tabIndex={-1} className={styles.heading}>
            {heading ?? steps[at]?.label}
          </h2>
          {children}
        </div>
        {summary && (
          <aside aria-label="Summary" className={styles.summary}>
            {summary}
          </aside>
        )}
      </div>
    </FormScreenLayout>
  );
}
