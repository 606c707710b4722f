/*
 * Shows how this device is known and lets the user name it in a dialog. `naming` drives both: it
 * opens the dialog, and each time it turns false the identity is read again, which refreshes the
 * list and the dialog's initial value.
 */
import { useEffect, useState } from 'react';
import { attempt } from '#lib/attempt.ts';
import { type DeviceIdentity, getDeviceIdentity } from '#platform/device-identity.ts';
import { getVersionLabel } from '#platform/version.ts';
import { labelThisDevice } from '#services/auth/devices/device-label.ts';
import { Button, KeyValueList, Section, Stack, useAction } from '#ui/index.ts';
import { DeviceLabelModal } from '../device/device-label-modal.tsx';

export function DeviceSection() {
  const [device, setDevice] = useState<DeviceIdentity>();
  const [naming, setNaming] = useState(false);
  // When the labelling rejects, the closing line is not reached and the dialog stays open.
  const { run: save, busy: saving } = useAction(async (label: string) => {
    await labelThisDevice(label);
    setNaming(false);
  });
  // After a failed save too: the label is stored before the cloud is told. An open dialog would start over with it.
  useEffect(() => {
    // Runs on mount as well, since `naming` starts as false.
    if (!naming) void attempt('[Profile] Could not read the device identity', getDeviceIdentity).then(setDevice);
  }, [naming]);

  // Until the first read ends the label has no value, which differs from "Not named". The
  // fingerprint stands in for a missing device id.
  return (
    <Section title="This device" hint="How the outlet's device list and support know it.">
      <Stack gap="lg">
        <KeyValueList
          items={[
            { label: 'Label', value: device && (device.label ?? 'Not named') },
            { label: 'Device ID', value: device?.deviceId ?? device?.fingerprint, mono: true },
            { label: 'App version', value: getVersionLabel(), mono: true },
          ]}
        />
        <Button variant="secondary" size="lg" title="Name this device" onPress={() => setNaming(true)} />
      </Stack>
      <DeviceLabelModal
        visible={naming}
        initialValue={device?.label}
        isSubmitting={saving}
        onDismiss={() => setNaming(false)}
        onSubmit={save}
      />
    </Section>
  );
}
