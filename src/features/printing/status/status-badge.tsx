import { SECOND_MS } from '#lib/time.ts';
import { StatusBadge } from '#ui/index.ts';
import { useDefaultPrinter } from './use-default-printer.ts';

/** Which printer a print will go to, and whether it is connected. */
export function PrinterStatusBadge({ compact = false }: { compact?: boolean }) {
  const { status, name } = useDefaultPrinter(15 * SECOND_MS, '[PrinterStatusBadge] refresh failed:');
  if (!name) return <StatusBadge icon="print-outline" label="No printer" />;
  return <StatusBadge icon="print" tone={status === 'connected' ? 'success' : 'warning'} label={compact ? '' : name} />;
}
