import type { Socket } from 'socket.io-client';
import { asRecord, firstText, type JsonRecord } from '#lib/values.ts';
import { getDeviceIdentity, getDeviceMetadata } from '#platform/device-identity.ts';

const ACK_TIMEOUT_MS = 10_000;

/** Sends an event and waits for its acknowledgement. One that never comes reads as a refusal. */
export const askServer = (socket: Socket, event: string, payload: JsonRecord): Promise<JsonRecord> =>
  socket
    .timeout(ACK_TIMEOUT_MS)
    .emitWithAck(event, payload)
    .then(asRecord, (error) => ({ success: false, error }));

/** Announces this device to the outlet's other devices; true when the server accepted it. */
export async function registerDevice(socket: Socket, storeId: string): Promise<boolean> {
  const { deviceId, fingerprint, label } = await getDeviceIdentity();
  const { deviceType: _, ...platformDetails } = getDeviceMetadata();
  const { success, error } = await askServer(socket, 'device:register', {
    storeId,
    deviceId: deviceId ?? fingerprint,
    deviceName: firstText(label, platformDetails.deviceName) ?? 'Unknown Device',
    deviceType: 'web',
    platformDetails,
  });
  if (success) console.info('[Socket] Device registered successfully');
  else console.warn('[Socket] Device registration failed:', error);
  return Boolean(success);
}
