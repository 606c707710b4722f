/*
 * Draws a unit chain as a wrapping row: one cell per node, joined by arrows, with cost and margin
 * at the far end when they may be shown. It holds no state, so the picture follows from the nodes
 * and the two base amounts passed in, together with the business currency, the screen width and
 * the viewer's right to see cost. Figure is the cell used in both halves.
 */
import { Fragment } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { useBusinessCurrency } from '#features/merchant/use-outlet-picker.ts';
import { withShortSign } from '#lib/money.ts';
import { computeUnitMargin } from '#services/catalog/units/unit-economics.ts';
import { formatChainMargin, formatChainMoney } from '#services/catalog/units/unit-labels.ts';
import { Row, Text, type TextProps } from '#ui/index.ts';
import { useNarrowUnits } from './layout.ts';
import styles from './units.module.css';

export interface ChainNode {
  id: string;
  kind: 'base' | 'bundle';
  label: string;
  /**
   * Shown for bundles alone: a label "Carton" with 12 reads "Carton (12×)", while null, 0 or no
   * factor leaves the bare label.
   */
  factor?: number | null;
}

/** A value with a word under it. */
export function Figure({
  value,
  caption,
  ...text
}: { value: string; caption?: string | null } & Pick<TextProps, 'tone' | 'align'>) {
  return (
    <span className={styles.figure} style={{ textAlign: text.align }}>
      <Text weight="semiBold" numeric lines={1} {...text}>
        {value}
      </Text>
      <Text variant="sm" tone="muted" numeric>
        {caption}
      </Text>
    </span>
  );
}

interface UnitsChainStripProps {
  nodes: readonly ChainNode[];
  baseCost: number;
  baseSell: number;
  showStats?: boolean;
}

export function UnitsChainStrip({ nodes, baseCost, baseSell, showStats = true }: UnitsChainStripProps) {
  const currency = useBusinessCurrency();
  const gap = useNarrowUnits() ? 'sm' : 'lg';
  // The result is read as possibly absent, giving null figures and no tone. A profit below 0 turns
  // the tone to danger; exactly 0 does not.
  const margin = computeUnitMargin(baseSell, baseCost);
  // Margin is hidden along with cost, since beside a known selling price it would give the cost
  // away.
  const seesCost = useSeesCost();
  return (
    <Row wrap justify="space-between" gap="lg" className={styles.chain}>
      <Row wrap gap={gap}>
        {nodes.map(({ id, kind, label, factor }, index) => (
          <Fragment key={id}>
            {index > 0 && (
              <Text tone="muted" aria-hidden>
                →
              </Text>
            )}
            <Figure
              value={kind === 'bundle' && factor ? `${label} (${factor}×)` : label}
              caption={kind === 'base' ? 'Base unit' : 'Bundled'}
            />
          </Fragment>
        ))}
      </Row>
      {showStats && seesCost && (
        <Row gap="group">
          <Figure value={withShortSign(formatChainMoney(baseCost), currency)} caption="Cost" />
          <Figure
            value={formatChainMargin(margin?.marginPct ?? null, margin?.profit ?? null)}
            caption="Margin"
            tone={margin && margin.profit < 0 ? 'danger' : undefined}
          />
        </Row>
      )}
    </Row>
  );
}
