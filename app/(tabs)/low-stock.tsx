/*
 * Shows the stock-on-hand screen in its `low` variant, not a separate screen.
 */
import { StockOnHandScreen } from '#features/reports/till/stock-on-hand-screen.tsx';

export default function LowStock() {
  return <StockOnHandScreen variant="low" />;
}
