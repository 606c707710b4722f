/*
 * Shows one line of a delivery with its product, its quantities and, for those who may see it, its
 * cost. It holds no copy of the line: every edit builds a new line from the one it was given and
 * passes it up, and the owner puts it in place. Its own state is merely which of the two dialogs
 * is open. Until a product is picked, neither quantity nor cost is shown.
 */
import { useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { byId } from '#services/bayloft/model.ts';
import { emptyQtyByUom, pricedUom, type QtyByUom } from '#services/bayloft/pack-quantities.ts';
import {
  applyReceiveProduct,
  formatReceiveCost,
  priceReceiveLine,
  type ReceiveLine,
  receiveLineTotalGhs,
  receiveLineUnitCostGhs,
  receiveProductOf,
  receiveQtyError,
} from '#services/bayloft/receive-lines.ts';
import { LinkButton, type Option } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { GoodsLine } from '../kit/line-sheet.tsx';
import { PrimaryPackQty, UomPackModal } from '../kit/packs.tsx';
import { PaidSheet } from './paid-sheet.tsx';

interface ReceiveLineCardProps {
  line: ReceiveLine;
  index: number;
  catalog: readonly Option[];
  /**
   * Receives the whole replacement line, not just the changed fields. The line's key has to
   * survive, because the owner finds the line to replace by it.
   */
  onChange(line: ReceiveLine): void;
  onRemove(): void;
}

export function ReceiveLineCard({ line, index, catalog, onChange, onRemove }: ReceiveLineCardProps) {
  const { products } = useBayloft();
  const seesCost = useSeesCost();
  const [packsOpen, setPacksOpen] = useState(false);
  const product = receiveProductOf(line, products);
  // Null means that no cost is known. The link then offers to add one, and the price sheet starts
  // with an empty field.
  const cost = receiveLineUnitCostGhs(product, line);
  // The price sheet is mounted only while this is true, so each opening starts from the current
  // cost and not from an amount abandoned earlier.
  const [pricing, setPricing] = useState(false);
  // Spread into both the short quantity field and the dialog with all packs, so the two edit the
  // same quantities and show the same error.
  const packs = {
    qtyByUom: line.qtyByUom,
    error: receiveQtyError(product, line.qtyByUom),
    onChange: (qtyByUom: QtyByUom) => onChange({ ...line, qtyByUom }),
  };
  return (
    <GoodsLine
      index={index}
      product={product}
      catalog={catalog}
      onRemove={onRemove}
      line={line}
      placeholder="Select product"
      onPickProduct={(id) => onChange(applyReceiveProduct(line, byId(products, id)))}
      quantity={
        product && (
          <>
            <PrimaryPackQty
              {...packs}
              product={product}
              accessibilityPrefix="Receive"
              onMore={() => setPacksOpen(true)}
            />
            <UomPackModal
              {...packs}
              product={product}
              showCatalogCost={seesCost && line.paidGhs === undefined}
              visible={packsOpen}
              onClose={() => setPacksOpen(false)}
              onClear={() => packs.onChange(emptyQtyByUom(product))}
            />
          </>
        )
      }
      figure={
        seesCost &&
        product && (
          <>
            <b>{formatReceiveCost(receiveLineTotalGhs(product, line))}</b>
            <small>
              <LinkButton onPress={() => setPricing(true)}>
                <span className="sr">{`Cost row ${index + 1}${cost === null ? ', not set on the product' : ''} `}</span>
                <span aria-hidden>Cost </span>
                {formatReceiveCost(cost)}
                {cost === null && ' · Add'}
              </LinkButton>
            </small>
            {pricing && (
              <PaidSheet
                product={product}
                pack={pricedUom(product, line.qtyByUom)}
                paidGhs={cost}
                onSave={(ghs) => onChange(priceReceiveLine(product, line, ghs))}
                onClose={() => setPricing(false)}
              />
            )}
          </>
        )
      }
    />
  );
}
