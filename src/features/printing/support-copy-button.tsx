/*
 * Copies a technical summary for support and shows the outcome in the button's own title and icon.
 * The state names the text to show; any outcome falls back to "idle" after `SHOWN_MS`.
 */
import { type CSSProperties, useEffect, useState } from 'react';
import { copyPrinterDiagForSupport } from '#services/support/printer-details.ts';
import { Button, Stack, Text, useAction } from '#ui/index.ts';

const TEXTS = {
  idle: 'Copy details for support',
  copied: 'Copied — paste to support',
  empty: 'Copied (try setup first for more detail)',
  error: 'Could not copy — try again',
};
const SHOWN_MS = 3500;

export function PrinterSupportCopyButton({
  variant = 'card',
  style,
}: {
  variant?: 'card' | 'compact';
  style?: CSSProperties;
}) {
  const [state, setState] = useState<keyof typeof TEXTS>('idle');
  const copy = useAction(async () => {
    // Back to idle first, so that a second copy with the same outcome counts as a change and gets
    // its full 3.5 seconds instead of the rest of the first timer.
    setState('idle');
    const { ok, empty } = await copyPrinterDiagForSupport();
    if (ok) setState(empty ? 'empty' : 'copied');
    else setState('error');
  });
  // The cleanup stops the timer when the state changes or the button goes away.
  useEffect(() => {
    if (state === 'idle') return;
    const timer = setTimeout(setState, SHOWN_MS, 'idle');
    return () => clearTimeout(timer);
  }, [state]);

  return (
    <Stack gap="xs" align="center" style={style}>
      <Button
        variant="ghost"
        size="sm"
        icon={state === 'copied' ? 'checkmark' : 'copy-outline'}
        title={TEXTS[state]}
        aria-label="Copy printer details for support"
        loading={copy.busy}
        onPress={copy.run}
      />
      {variant === 'card' && (
        <Text variant="xs" tone="muted" align="center">
          Copies a short technical summary (no receipt data) you can paste in WhatsApp or email.
        </Text>
      )}
    </Stack>
  );
}
