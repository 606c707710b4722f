/*
 * Takes a customer's coordinates, typed as text on a desktop host and captured from the device
 * elsewhere. Both ways pass through optionalCustomerCoordinates and hand the result to the parent,
 * which owns the pin. The town warning is worked out from that same value, so it follows whichever
 * way was used.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { type Coordinates, captureCurrentCoordinates, locationCaptureLabel } from '#platform/capabilities/location.ts';
import { isDesktopHost } from '#platform/runtime.ts';
import { storeCountryCode } from '#services/customers/duplicates.ts';
import {
  customerLocationHint,
  customerPinCaptureErrorMessage,
  customerPinTownWarning,
  formatCustomerPinLabel,
  optionalCustomerCoordinates,
} from '#services/customers/form/pin.ts';
import { Banner, Button, Row, Stack, Text, TextField, useAction } from '#ui/index.ts';

interface PinFieldProps {
  storeId: string;
  town: string;
  required: boolean;
  value: Coordinates | null;
  onChange(pin: Coordinates | null): void;
  /** Says why a required pin could not be had. */
  onProblem(message: string): void;
  logTag: string;
}

/**
 * While the country is still loading it counts as '', which keeps the bounds check on, as 'GH' and
 * '233' do; a code such as 'NG' turns it off.
 */
function usePinTownWarning(storeId: string, town: string, pin: Coordinates | null): string | null {
  const { data: country = '' } = useLocalQuery((db) => storeCountryCode(storeId, db), [storeId], { once: true });
  return customerPinTownWarning(town, pin, { checkGhanaBounds: ['', 'GH', '233'].includes(country) });
}

/** For the desktop app, which cannot tell where it is. */
function TypedPin({ value, onChange, required }: PinFieldProps) {
  // The raw text is kept apart from the pin, so that half-typed text such as '6.6885,' stays in
  // the field. It is filled from the value only on mount; a later change from outside does not
  // rewrite it.
  const [text, setText] = useState(value ? formatCustomerPinLabel(value) : '');
  function type(typed: string) {
    // '6.6885, -1.6244' gives '6.6885' and '-1.6244' once trimmed. Without a comma the longitude
    // is undefined, and anything after a second comma is dropped.
    const [latitude, longitude] = typed.split(',');
    setText(typed);
    onChange(optionalCustomerCoordinates(latitude?.trim(), longitude?.trim()));
  }
  // Blank text gets the ordinary hint, since an empty field is not a typing mistake.
  const hint = text.trim() && !value ? 'Not a pin yet. Type latitude, longitude.' : customerLocationHint(required);
  return <TextField label="Location" placeholder="6.6885, -1.6244" hint={hint} value={text} onChange={type} />;
}

function CapturedPin({ value, onChange, required, onProblem, logTag }: PinFieldProps) {
  const capture = useAction(async () => {
    try {
      const { latitude, longitude } = await captureCurrentCoordinates();
      const pin = optionalCustomerCoordinates(latitude, longitude);
      // Thrown inside the try, so that an unusable reading ends the same way as a failed capture.
      if (!pin) throw new Error('No point on the globe');
      onChange(pin);
    } catch (error) {
      // The pin that was there stays: a failed retry must not wipe a shop off the map.
      const message = customerPinCaptureErrorMessage(required, error);
      // The helper weighs the error and whether a pin is required; when it gives no message, the
      // failure is only logged.
      if (message) onProblem(message);
      else console.info(`${logTag} Location skipped`, error);
    }
  });
  return (
    <>
      <Row wrap>
        <Button
          variant="secondary"
          icon="locate-outline"
          title={locationCaptureLabel()}
          loading={capture.busy}
          onPress={capture.run}
        />
        {value && <Text numeric>{formatCustomerPinLabel(value)}</Text>}
        {value && <Button variant="ghost" title="Clear pin" onPress={() => onChange(null)} />}
      </Row>
      <Text variant="sm" tone="muted">
        {customerLocationHint(required)}
      </Text>
    </>
  );
}

export function PinField(props: PinFieldProps) {
  const warning = usePinTownWarning(props.storeId, props.town, props.value);
  return (
    <Stack gap="xs">
      {isDesktopHost() ? <TypedPin {...props} /> : <CapturedPin {...props} />}
      {warning && <Banner tone="warning">{warning}</Banner>}
    </Stack>
  );
}
