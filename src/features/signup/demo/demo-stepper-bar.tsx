/*
 * Shows a bar for moving between sign-up steps in demo mode without filling in their forms.
 * Outside demo mode it is a single button that turns the mode on, offered only in the development
 * environment. The arrows and the jump list share one way of opening a step, which changes the
 * route and writes no answers.
 */
import { useState } from 'react';
import { isDevEnvironment } from '#platform/version.ts';
import { leaveDemoMode } from '#services/outlets/signup/demo-account.ts';
import {
  getNextStep,
  getPreviousStep,
  ONBOARDING_STEPS,
  type OnboardingStep,
  type OnboardingStepId,
  replaceOnboardingRoute,
} from '#state/onboarding-steps.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Button, Icon, IconButton, ListRow, Pressable, Sheet } from '#ui/index.ts';
import styles from './demo.module.css';

export function DemoStepperBar({ stepId }: { stepId: OnboardingStepId }) {
  const { isDemoMode, data, enableDemoMode } = useOnboardingStore();
  const [jumping, setJumping] = useState(false);

  // Demo mode is tested before the environment, so once it is on the full bar shows wherever the
  // app runs.
  if (!isDemoMode) {
    if (!isDevEnvironment()) return null;
    return (
      <Pressable className={styles.pill} onPress={enableDemoMode}>
        <Icon name="flask-outline" size={14} /> Dev: Enable Demo Mode
      </Pressable>
    );
  }

  // A step that is not in the list gives -1, and the bar then shows its bare id. Otherwise the
  // index is raised by one for display, so index 2 reads as "3." and the title.
  const place = ONBOARDING_STEPS.findIndex(({ id }) => id === stepId);
  // The next step is looked up with the answers, the previous one by id alone. Where there is no
  // such step, the arrow is disabled.
  const [previous, next] = [getPreviousStep(stepId), getNextStep(stepId, data)];

  // Serves the arrows as well as the list; closing the sheet does nothing when it was not open.
  function open(step: OnboardingStep | undefined) {
    setJumping(false);
    if (step) replaceOnboardingRoute(step.route);
  }

  // Demo mode ends before the route changes, so the welcome page does not open in it.
  function exit() {
    leaveDemoMode();
    replaceOnboardingRoute('/auth/welcome');
  }

  return (
    <div className={styles.bar}>
      <span className={styles.pill}>
        <Icon name="flask-outline" size={14} /> DEMO
      </span>
      <Button size="sm" variant="ghost" className={styles.current} onPress={() => setJumping(true)}>
        <span className="clip">{place < 0 ? stepId : `${place + 1}. ${ONBOARDING_STEPS[place]?.title}`}</span>
        <Icon name="chevron-down" size={14} />
      </Button>
      <IconButton icon="chevron-back" label="Previous Step" disabled={!previous} onPress={() => open(previous)} />
      <IconButton icon="chevron-forward" label="Next Step" disabled={!next} onPress={() => open(next)} />
      <IconButton icon="close" label="Exit Demo" className={styles.exit} onPress={exit} />
      <Sheet flush visible={jumping} title="Jump to Signup Screen" onClose={() => setJumping(false)}>
        {ONBOARDING_STEPS.map((step, index) => (
          <ListRow
            key={step.id}
            leading={<span className={styles.number}>{index + 1}</span>}
            title={step.title}
            subtitle={step.description}
            selected={step.id === stepId}
            trailing={step.id === stepId && <Icon name="checkmark" />}
            onPress={() => open(step)}
          />
        ))}
      </Sheet>
    </div>
  );
}
