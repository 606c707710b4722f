/*
 * Draws the footer buttons for one of three steps, holding no state of its own. Moves that need no
 * work go straight through onStep. Leaving 'pick' and saving each run an Action instead, so the
 * caller decides when the step changes.
 */
import { Button } from '#ui/index.ts';

export type PriceStep = 'pick' | 'sheet' | 'preview';

interface Action {
  run(): unknown;
  busy: boolean;
}

interface PriceStepsProps {
  step: PriceStep;
  onStep(step: PriceStep): void;
  pickedCount: number;
  load: Action;
  canReview: boolean;
  canSave: boolean;
  saveTitle: string;
  save: Action;
}

/** The buttons below a grid of prices: from the products to their prices, and to what has changed. */
export function PriceSteps({ step, onStep, pickedCount, load, save, ...props }: PriceStepsProps) {
  if (step === 'pick') {
    return (
      <Button
        size="lg"
        title={`Edit prices (${pickedCount})`}
        disabled={!pickedCount}
        loading={load.busy}
        onPress={load.run}
      />
    );
  }
  if (step === 'sheet') {
    return (
      <>
        <Button variant="secondary" title="Back to products" onPress={() => onStep('pick')} />
        <Button title="Review changes" disabled={!props.canReview} onPress={() => onStep('preview')} />
      </>
    );
  }
  // What is left is 'preview'. The way back is off while a save runs, so the cells cannot be
  // edited under it.
  return (
    <>
      <Button variant="secondary" title="Back to grid" disabled={save.busy} onPress={() => onStep('sheet')} />
      <Button needsNetwork title={props.saveTitle} disabled={!props.canSave} loading={save.busy} onPress={save.run} />
    </>
  );
}
