/*
 * Lays out a sign-up screen as one card with a heading, content and footer, and adds what a step
 * of the flow needs. The step container looks up the title and the place in the flow, records the
 * step in the onboarding store and passes the rest on to the page. The page becomes a form only
 * when it is given onSubmit.
 */
import { type ReactNode, type SubmitEvent, useEffect } from 'react';
import { StepHeading } from '#features/auth/frame/auth-page.tsx';
import { LoginHeroBanner } from '#features/auth/frame/hero-banner.tsx';
import {
  ACCOUNT_CREATION_STEPS,
  getStep,
  type OnboardingStepId,
  STORE_CREATION_STEPS,
} from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { IconButton, ProgressBar, TavoWordmark, useMinWidth } from '#ui/index.ts';
import { DemoStepperBar } from '../demo/demo-stepper-bar.tsx';
import styles from './signup.module.css';

/**
 * The least window width at which the page shows the hero banner and the dark wordmark.
 */
const DECORATED_FROM = 901;

interface CardContent {
  children?: ReactNode;
  footer?: ReactNode;
  afterCard?: ReactNode;
  headerRight?: ReactNode;
  /** Makes the card a form, which Enter and a `type="submit"` button send. */
  onSubmit?(): void;
}

interface SignupPageProps extends CardContent {
  title: string;
  description?: string;
  onBack?(): void;
  beforeCard?: ReactNode;
  progress?: ReactNode;
}

/** One card in the middle of the page. For a screen that is no step of the sign-up. */
export function SignupPage(props: SignupPageProps) {
  const { title, description, onBack, onSubmit, footer, afterCard } = props;
  const decorated = useMinWidth(DECORATED_FROM);
  const Card = onSubmit ? 'form' : 'div';

  function submit(event: SubmitEvent) {
    // Without this the browser would send the form itself and reload the page.
    event.preventDefault();
    // React passes submit events up through its component tree, even out of a portal. The test
    // ignores those of a form inside, say, a dialog opened from this card, which would otherwise
    // submit the step too.
    if (event.target === event.currentTarget) onSubmit?.();
  }

  return (
    <div className={styles.page}>
      {decorated && <LoginHeroBanner fill />}
      <div className={styles.scroll}>
        <TavoWordmark appearance={decorated ? 'dark' : undefined} className={styles.wordmark} />
        {props.beforeCard}
        <Card className={styles.card} {...(onSubmit && { noValidate: true, onSubmit: submit })}>
          {props.progress}
          <header className={styles.header}>
            {onBack && <IconButton icon="arrow-back" label="Back" onPress={onBack} />}
            <StepHeading title={title}>{description}</StepHeading>
            {props.headerRight}
          </header>
          {props.children}
          {footer && <div className={styles.footer}>{footer}</div>}
        </Card>
        {afterCard && <div className={styles.after}>{afterCard}</div>}
      </div>
    </div>
  );
}

interface StepProps extends CardContent {
  stepId: OnboardingStepId;
  onBack?(): void;
}

export function SignupStepContainer({ stepId, ...content }: StepProps) {
  const { title, description } = getStep(stepId);
  // Keeps the store's current step equal to the one on screen, also when it was reached by a bare
  // route change, as from the demo bar.
  useEffect(() => useOnboardingStore.getState().goToStep(stepId), [stepId]);
  // Progress counts within the step's own group, not the whole flow: the third step of a group of
  // five reads "Step 3 of 5". A step in neither group has no bar.
  const group = [ACCOUNT_CREATION_STEPS, STORE_CREATION_STEPS].find((steps) => steps.includes(stepId));
  const place = group ? group.indexOf(stepId) + 1 : 0;
  return (
    <SignupPage
      {...content}
      title={title}
      description={description}
      beforeCard={<DemoStepperBar stepId={stepId} />}
      progress={
        group && (
          <ProgressBar
            value={place}
            max={group.length}
            label={`Step ${place} of ${group.length}`}
            className={styles.progress}
          />
        )
      }
    />
  );
}
