/*
 * Shows the stock-on-hand screen in its `on_hand` variant, fixed by this address.
 */
import { StockOnHandScreen } from '#features/reports/till/stock-on-hand-screen.tsx';

export default function StockOnHand() {
  return <StockOnHandScreen variant="on_hand" />;
}
