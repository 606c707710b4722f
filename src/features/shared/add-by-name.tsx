/*
 * Draws a name field with an add button, and sends both Enter and the button through the same
 * check before `onAdd`. The caller owns the name, so emptying the field after an addition is up to
 * the caller.
 */
import { type ComponentProps, type ReactNode, useState } from 'react';
import { Button, Row, Stack, Text, TextField } from '#ui/index.ts';

interface AddByNameProps extends Omit<ComponentProps<typeof TextField>, 'onChange' | 'onEnter' | 'error' | 'labelAt'> {
  value: string;
  onChange(name: string): void;
  title: string;
  busy?: boolean;
  needsNetwork?: boolean;
  onAdd(): void;
  /** Beside the button. */
  children?: ReactNode;
}

/** A name and its button, for a list that grows by one at a time. */
export function AddByName({ title, busy, needsNetwork, onAdd, children, ...field }: AddByNameProps) {
  // Set by an attempt to add, so an untouched field shows no error. The message also needs the
  // field to be blank now and goes with the first letter typed.
  const [missing, setMissing] = useState(false);
  const isBlank = !field.value.trim();
  function add(): void {
    setMissing(isBlank);
    // Enter bypasses the button and its `disabled`, so `busy` is checked here too.
    if (!isBlank && !busy) onAdd();
  }
  return (
    <Stack gap="sm">
      <Text aria-hidden weight="semiBold">
        {field.label}
      </Text>
      <Row align="flex-start">
        <Stack grow>
          <TextField
            {...field}
            labelAt="hidden"
            readOnly={busy}
            error={missing && isBlank ? 'Enter a name' : null}
            onEnter={add}
          />
        </Stack>
        <Button
          variant="secondary"
          title={title}
          needsNetwork={needsNetwork}
          disabled={busy}
          unfinished={isBlank}
          onPress={add}
        />
        {children}
      </Row>
    </Stack>
  );
}
