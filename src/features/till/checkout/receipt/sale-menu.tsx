/*
 * Offers the corrections of a finished sale in a menu and draws their dialog. useSaleCorrections
 * supplies the items, the dialog and a busy flag, which is passed up through onBusy.
 */
import { useLayoutEffect } from 'react';
import {
  type CorrectedSale,
  type CorrectionHost,
  useSaleCorrections,
} from '#features/sales/corrections/use-sale-corrections.tsx';
import { AnchoredMenu, IconButton } from '#ui/index.ts';

interface SaleMenuProps extends CorrectionHost {
  sale: CorrectedSale;
  className?: string;
  onBusy(isBusy: boolean): void;
}

/** The void and the credit note, for those who may make them. */
export function SaleMenu({ sale, className, onBusy, ...host }: SaleMenuProps) {
  const { actionsOf, busy, dialog } = useSaleCorrections(host);
  // A layout effect runs before the browser paints, so the receipt's keys are off by the time a
  // correction is seen.
  useLayoutEffect(() => onBusy(busy), [busy, onBusy]);
  const items = actionsOf(sale);
  return (
    <>
      {items.length > 0 && (
        <AnchoredMenu items={items} runSingleItemDirectly={false} disabled={busy}>
          <IconButton icon="ellipsis-horizontal" label="More for this sale" className={className} />
        </AnchoredMenu>
      )}
      {dialog}
    </>
  );
}
