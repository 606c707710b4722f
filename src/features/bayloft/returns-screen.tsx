/*
 * Shows a notice that customer returns are handled in the inventory section, with a button that
 * leads there. Nothing is recorded here; the permission check alone decides whether the button
 * gets its label.
 */
import { router } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { EmptyState, FORM_SCREEN_DEFAULT_MAX_WIDTH } from '#ui/index.ts';
import { useBayloft } from './bayloft-provider.tsx';
import { BayloftScreen } from './kit/bayloft-screen.tsx';

/**
 * Shared by the permission check and the push, so both refer to the same page.
 */
const INVENTORY_RETURNS = '/inventory-returns';

export function ReturnsScreen() {
  const { can } = useBayloft();
  return (
    <BayloftScreen maxWidth={FORM_SCREEN_DEFAULT_MAX_WIDTH}>
      <EmptyState
        icon="return-up-back-outline"
        title="Customer returns go through Inventory → Returns."
        description="Their stock comes back there, together with the money."
        actionLabel={mayOpen(INVENTORY_RETURNS, can) ? 'Open Inventory returns' : undefined}
        onAction={() => router.push(INVENTORY_RETURNS)}
      />
    </BayloftScreen>
  );
}
