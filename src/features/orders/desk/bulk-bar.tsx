/*
 * Draws the bar for the ticked orders: how many there are, a way to clear them, and the actions
 * the caller allows. A press sends the action's id back through onAction. On a wide screen the
 * secondary and primary actions stand side by side as buttons; on mobile one button stands below
 * the row and the whole list goes into the More menu.
 */
import {
  type BulkAction,
  type BulkActionId,
  getPrimaryBulkAction,
  getSecondaryBulkActions,
} from '#services/sales/fulfillment/stages/bulk-actions.ts';
import { AnchoredMenu, Button, Row, Stack, Text, useResponsive } from '#ui/index.ts';
import styles from './orders.module.css';

interface OrderBulkActionBarProps {
  count: number;
  actions: readonly BulkAction[];
  hint: string | null;
  busy: boolean;
  onClear(): void;
  onAction(id: BulkActionId): void;
}

export function OrderBulkActionBar({ count, actions, hint, busy, onClear, onAction }: OrderBulkActionBarProps) {
  const { isMobile } = useResponsive();
  const secondary = getSecondaryBulkActions(actions);
  // On mobile the first secondary action moves up where there is no primary, so the bar still has
  // a button. On a wide screen that would draw the same action twice, as the secondary ones are
  // already in the row.
  const primary = getPrimaryBulkAction(actions) ?? (isMobile ? secondary[0] : undefined);
  const button = ({ id, label, icon }: BulkAction) => (
    <Button
      key={id}
      title={label}
      icon={icon}
      variant={id === primary?.id ? 'primary' : 'secondary'}
      disabled={busy}
      onPress={() => onAction(id)}
    />
  );
  return (
    <Stack gap="xs" className={styles.bulk} role="group" aria-label="Selected orders">
      <Row gap="sm" wrap>
        <Row gap="sm" grow>
          <Text weight="bold" numeric>{`${count} selected`}</Text>
          <Button title="Clear" variant="ghost" onPress={onClear} />
          {isMobile && (
            <AnchoredMenu
              runSingleItemDirectly={false}
              items={actions.map(({ id, label, icon }) => ({ key: id, label, icon, onPress: () => onAction(id) }))}
            >
              <Button title="More" aria-label="More bulk actions" variant="ghost" disabled={busy} />
            </AnchoredMenu>
          )}
        </Row>
        {!isMobile && secondary.map(button)}
        {!isMobile && primary && button(primary)}
      </Row>
      {isMobile && primary && button(primary)}
      {hint && (
        <Text variant="sm" tone="muted">
          {hint}
        </Text>
      )}
    </Stack>
  );
}
