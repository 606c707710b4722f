/*
 * Offers a choice between walking through sign-up with mock data and registering for real. Both
 * buttons run the same steps and differ only in the store action they hand over. Dismissing the
 * sheet calls onClose and nothing else here, so the mode and the route stay as they were.
 */
import { router } from '#platform/navigation.ts';
import { useOnboardingStore } from '#state/onboarding-store.ts';
import { Icon, Row, Sheet, Stack, StatusBadge, Text } from '#ui/index.ts';
import { SignupPrimaryButton } from '../kit/index.ts';

const BENEFITS = [
  'Step forward/backward without filling forms',
  'Pre-filled mock store & personal profile',
  'Zero database clutter or SMS costs',
];

/**
 * The sheet is visible for as long as it is mounted, so the caller has to unmount it in onClose.
 */
export function DemoSignupModal({ onClose }: { onClose(): void }) {
  const { enableDemoMode, exitDemoMode } = useOnboardingStore();

  // The mode is set before the country screen opens, so that the screen starts in it. The normal
  // path sets it too, which ends a demo that was still on.
  function begin(setMode: () => void) {
    setMode();
    onClose();
    router.push('/(auth)/country');
  }

  return (
    <Sheet visible title="Enter Demo Mode?" closeLabel="Close" width={440} onClose={onClose}>
      <Stack gap={16}>
        <Row>
          <StatusBadge tone="warning" icon="flask-outline" label="DEV ENVIRONMENT DETECTED" />
        </Row>
        <p>
          You are on the development environment. Would you like to enter{' '}
          <Text weight="bold" tone="primary">
            Demo Mode
          </Text>{' '}
          to preview and step through all signup pages with mock data (no accounts or SMS sent), or proceed with normal
          registration?
        </p>
        <Stack gap={8}>
          {BENEFITS.map((benefit) => (
            <Row key={benefit}>
              <Icon name="checkmark-circle" size={18} color="var(--success)" />
              <Text variant="sm">{benefit}</Text>
            </Row>
          ))}
        </Stack>
        <SignupPrimaryButton icon="play" label="Enter Demo Mode" onPress={() => begin(enableDemoMode)} />
        <SignupPrimaryButton variant="secondary" label="Normal Sign Up" onPress={() => begin(exitDemoMode)} />
      </Stack>
    </Sheet>
  );
}
