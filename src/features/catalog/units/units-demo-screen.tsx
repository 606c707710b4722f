import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { FORM_SCREEN_WIDE_MAX_WIDTH, FormScreenLayout } from '#ui/index.ts';
import { MasterUnitsPricingEditor } from './master-units-pricing-editor.tsx';

/** The working editor with no product behind it, to be judged beside the design pages. */
export function UnitsDemoScreen() {
  const goBack = useSafeBackHandler('/merchant/archive');
  return (
    <MasterUnitsPricingEditor
      mode="create"
      demoMode
      onSave={async () => {}}
      frame={(form, footer) => (
        <FormScreenLayout
          subtitle="Design-review demo"
          maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
          onBack={goBack}
          footer={footer}
        >
          {form}
        </FormScreenLayout>
      )}
    />
  );
}
