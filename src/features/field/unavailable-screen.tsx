/*
 * Shows a locked notice in place of the field workspace, with a title, an explanation and up to
 * three ways out. Each button appears only when its handler is passed, so the caller decides which
 * exits exist.
 */
import {
  SALES_REPS_OUTLET_UNAVAILABLE_COPY,
  SALES_REPS_OUTLET_UNAVAILABLE_TITLE,
} from '#services/field/outlet-notices.ts';
import { Button, EmptyState, IconButton, Row, ScreenWrapper, Stack, Text } from '#ui/index.ts';

interface Props {
  notice?: { title?: string; copy?: string } | null;
  onOpenMenu?(): void;
  onSignOut?(): void;
  onSwitchStore?(): void;
}

/** Stands in for the field workspace where the user may not work as a rep, with the ways out. */
export function FieldWorkspaceUnavailableScreen({ notice, onOpenMenu, onSignOut, onSwitchStore }: Props) {
  // Uses || and not ??, so an empty title falls back to the standard one just as a missing one
  // does. Title and copy fall back separately, and a notice may carry only one of them.
  const title = notice?.title || SALES_REPS_OUTLET_UNAVAILABLE_TITLE;
  const copy = notice?.copy || SALES_REPS_OUTLET_UNAVAILABLE_COPY;
  return (
    <ScreenWrapper>
      <Row justify="space-between" padding={12}>
        {onOpenMenu ? (
          <IconButton icon="menu-outline" iconSize={24} label="Open menu" onPress={onOpenMenu} />
        ) : (
          <span />
        )}
        {onSignOut && <Button variant="ghost" title="Sign out" onPress={onSignOut} />}
      </Row>
      <Stack grow justify="center" role="status" aria-label={`${title}. ${copy}`}>
        <EmptyState icon="lock-closed-outline" title={title}>
          <Text as="p" tone="muted" align="center" style={{ maxWidth: '40ch' }}>
            {copy}
          </Text>
          {onSwitchStore && <Button title="Switch store" onPress={onSwitchStore} />}
        </EmptyState>
      </Stack>
    </ScreenWrapper>
  );
}
