/*
 * Draws one line of a stock count: the product, the counted packs, the recorded balance and the
 * difference between them. The card keeps no quantities of its own; edits go through typeCount to
 * onChange, and the parent hands the new line back. Stock that moved since the count enters
 * through since, which changes both the note and the balance the count is compared with.
 */
import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import {
  type CountLine,
  type CountVariance,
  countLineVariance,
  countProductOf,
  countQtyError,
  countVarianceFeedback,
  lineUoms,
  movedSinceText,
  recordedThen,
  typeCount,
} from '#services/bayloft/count-lines.ts';
import { emptyQtyByUom, type QtyByUom } from '#services/bayloft/pack-quantities.ts';
import { exactStock, signedStockHeadline } from '#services/bayloft/unit-words.ts';
import { type MovedSince, recountedText } from '#services/inventory/since-count.ts';
import type { Option } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { GoodsLine } from '../kit/line-sheet.tsx';
import { PrimaryPackQty, UomPackModal } from '../kit/packs.tsx';
import styles from './count-line-card.module.css';

/**
 * Draws nothing until the variance is ready. The value is shown only to those who may see costs.
 * With no cost set, a difference of -3 reads "Cost not set", while a difference of 0 keeps its
 * normal label.
 */
function CountVarianceBox({ costsNothing, ...variance }: CountVariance & { costsNothing: boolean }) {
  const seesCost = useSeesCost();
  const { qtyLabel, valueLabel, tone } = countVarianceFeedback(variance);
  return (
    variance.ready && (
      <p className={styles.variance} data-tone={tone}>
        <b>{qtyLabel}</b>{' '}
        {seesCost && <b>{costsNothing && variance.varianceQty !== 0 ? 'Cost not set' : valueLabel}</b>}
      </p>
    )
  );
}

interface CountLineCardProps {
  line: CountLine;
  index: number;
  catalog: readonly Option[];
  systemQty: number;
  since: MovedSince | undefined;
  /** For orders that nobody has packed yet. */
  picked: number;
  onChange(line: CountLine): void;
  onRemove(): void;
  onPickProduct(productId: string): void;
}

/**
 * The rest, row, carries index, catalog, onRemove and onPickProduct on to GoodsLine unchanged.
 */
export function CountLineCard({ line, systemQty, since, picked, onChange, ...row }: CountLineCardProps) {
  // Undefined until a product is picked, so the figures and editors below depend on it. The
  // balance then shows a dash.
  const product = countProductOf(line, useBayloft().products);
  const [packsOpen, setPacksOpen] = useState(false);
  const headline = product && signedStockHeadline(product, systemQty);
  const exact = product && exactStock(product, systemQty);
  // Shared by the field on the card and the dialog with all packs. Both edit the same quantities
  // and show the same error, so they cannot drift apart.
  const packs = {
    qtyByUom: line.qtyByUom,
    error: product && countQtyError(product, line.qtyByUom),
    // Clearing in the dialog comes through here as well, with empty quantities and no uomId.
    onChange: (qtyByUom: QtyByUom, uomId?: string) => onChange(typeCount(line, qtyByUom, uomId)),
  };
  // The exact stock is added only when it differs from the headline and the balance is not 0. Once
  // since carries a recountedAt, the variance box is left out and the note tells of the recount.
  // Otherwise the count is compared with what recordedThen gives, not with systemQty directly. The
  // spoken row number starts at 1, so index 0 is row 1.
  return (
    <GoodsLine
      {...row}
      line={line}
      product={product}
      placeholder="Tap to select product…"
      quantity={
        product && (
          <>
            <PrimaryPackQty
              {...packs}
              product={product}
              units={lineUoms(product, line)}
              accessibilityPrefix="Counted"
              onMore={() => setPacksOpen(true)}
            />
            <UomPackModal
              {...packs}
              product={product}
              visible={packsOpen}
              onClose={() => setPacksOpen(false)}
              onClear={() => packs.onChange(emptyQtyByUom(product))}
            />
          </>
        )
      }
      figure={
        <>
          <small className="phone-only">System Recorded Balance:</small>
          <b>
            <span className="sr">System qty row {row.index + 1} </span>
            {headline ?? '—'}
          </b>
          {exact !== headline && systemQty !== 0 && <small>{exact}</small>}
        </>
      }
    >
      {product && picked > 0 && (
        <p className={styles.since}>
          {exactStock(product, picked)} picked for orders that are not packed yet. Count them, too.
        </p>
      )}
      {product && since && (
        <p className={styles.since}>
          {since.recountedAt ? recountedText(since.recountedAt) : movedSinceText(product, line, since)}
        </p>
      )}
      {!since?.recountedAt && (
        <CountVarianceBox
          {...countLineVariance(product, line, recordedThen(line, systemQty, since))}
          costsNothing={!product?.unitCostGhs}
        />
      )}
    </GoodsLine>
  );
}
