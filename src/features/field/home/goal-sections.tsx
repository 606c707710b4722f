// The month's targets and focus products, and what the week's sales were made of.
import { formatCurrency } from '#lib/money.ts';
import { RETURNS_STAY_IN } from '#lib/trade/field/figure-notes.ts';
import type { FieldHomeSnapshot } from '#services/field/home/snapshot.ts';
import { clampProgress, overallProgress, paceLabel, starsFromProgress } from '#services/field/home/targets.ts';
import { Card, Grid, Icon, ProgressBar, Row, Section, Stack, Text } from '#ui/index.ts';
import { focusProductLabels, TARGET_ACCENTS, targetLabels } from './labels.ts';

/**
 * Each number is both the React key and the rank of a star: a star is filled when its number is at
 * most the count earned, so a count of 3 fills 1, 2 and 3 and leaves 4 and 5 as outlines.
 */
const STARS = [1, 2, 3, 4, 5];

/**
 * The figures arrive as finished text, so a gauge does no formatting or arithmetic; the bar
 * depends on progress alone.
 */
interface GaugeProps {
  label: string;
  actual: string;
  goal?: string;
  remaining?: string;
  note?: string;
  /**
   * Read as a fraction in which 1 is the whole goal: from 1 upwards the remaining line takes the
   * success tone.
   */
  progress: number;
  color?: string;
}

/**
 * Goal, remaining and note are each left out when missing or empty. The label is written above the
 * figure and also names the progress bar.
 */
function Gauge({ label, actual, goal, remaining, note, progress, color }: GaugeProps) {
  return (
    <Stack gap={4}>
      <Text variant="sm" weight="semiBold" lines={1}>
        {label}
      </Text>
      <Text weight="bold" numeric>
        {actual}{' '}
        {goal && (
          <Text variant="sm" weight="medium" tone="muted">
            / {goal}
          </Text>
        )}
      </Text>
      <ProgressBar label={label} value={progress} color={color} />
      {remaining && (
        <Text variant="xs" tone={progress >= 1 ? 'success' : 'muted'} numeric>
          {remaining}
        </Text>
      )}
      {note && (
        <Text variant="xs" tone="muted">
          {note}
        </Text>
      )}
    </Stack>
  );
}

/**
 * The icons share one image role, so assistive technology gets a single text such as "3 of 5
 * stars" instead of five separate icons.
 */
function Pace({ progress }: { progress: number }) {
  const stars = starsFromProgress(progress);
  return (
    <Row>
      <Row gap={1} role="img" aria-label={`${stars} of ${STARS.length} stars`} style={{ color: 'var(--warning)' }}>
        {STARS.map((star) => (
          <Icon key={star} name={star <= stars ? 'star' : 'star-outline'} size={14} />
        ))}
      </Row>
      <Text variant="sm" weight="semiBold">
        {paceLabel(progress)}
      </Text>
    </Row>
  );
}

/**
 * Ids must be unique within one list because they serve as React keys.
 */
function Gauges({ min, gauges }: { min: number; gauges: (GaugeProps & { id: string })[] }) {
  return (
    <Card>
      <Grid min={min} gap={20}>
        {gauges.map((gauge) => (
          <Gauge key={gauge.id} {...gauge} />
        ))}
      </Grid>
    </Card>
  );
}

/**
 * Each section has its own condition: a month label for the first two, at least one slice for the
 * sales mix. In the targets the formatted labels are spread after the raw target, because they
 * must replace its numeric actual and goal with text. Progress is still worked out from the raw
 * numbers of the target itself. A slice of the sales mix has no goal, so its bar is measured
 * against the week's total and shows a share.
 */
export function GoalSections({ home, currency }: { home: FieldHomeSnapshot; currency: string }) {
  const { targets, focusProducts, salesMix } = home;
  return (
    <>
      {targets.monthLabel && (
        <Section
          title="Targets"
          hint={`${targets.monthLabel}. ${RETURNS_STAY_IN}`}
          action={<Pace progress={overallProgress(targets.items)} />}
        >
          <Gauges
            min={140}
            gauges={targets.items.map((target) => ({
              ...target,
              ...targetLabels(target, currency),
              progress: clampProgress(target.actual, target.goal),
              color: TARGET_ACCENTS[target.id],
            }))}
          />
        </Section>
      )}
      {focusProducts.monthLabel && (
        <Section title="Focus products" hint={focusProducts.monthLabel}>
          <Gauges
            min={240}
            gauges={focusProducts.items.map((product) => ({
              id: product.productId,
              label: product.name,
              ...focusProductLabels(product, currency),
              progress: clampProgress(product.actual, product.target),
            }))}
          />
        </Section>
      )}
      {salesMix.slices.length > 0 && (
        <Section title="Sales mix" hint={`${formatCurrency(salesMix.totalCents, currency)} this week`}>
          <Gauges
            min={140}
            gauges={salesMix.slices.map((slice) => ({
              ...slice,
              actual: formatCurrency(slice.amountCents, currency),
              progress: clampProgress(slice.amountCents, salesMix.totalCents),
            }))}
          />
        </Section>
      )}
    </>
  );
}
