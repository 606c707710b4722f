/*
 * Builds a self-signed certificate for localhost by hand, as nested DER values. The claims are put
 * together first, then signed with the new private key, and both are wrapped together and returned
 * as PEM.
 */
import { generateKeyPairSync, sign, X509Certificate } from 'node:crypto';

/** One DER value: its tag, its length, its content. */
function der(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const size = content.length;
  // Two bytes hold a length up to 65535, the most this can write. 300 becomes 82 01 2c in hex, 200
  // becomes 81 c8, and below 128 the length stands alone.
  const sizeBytes = size < 256 ? [size] : [size >> 8, size & 0xff];
  return Buffer.from([tag, ...(size < 128 ? [] : [0x80 + sizeBytes.length]), ...sizeBytes, ...content]);
}

const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const objectId = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
const time = (text: string) => der(0x17, Buffer.from(text));

const ECDSA_WITH_SHA256 = sequence(objectId('2a8648ce3d040302'));
const COMMON_NAME = objectId('550403');
const LOCALHOST = sequence(der(0x31, sequence(COMMON_NAME, der(0x0c, Buffer.from('localhost')))));

/** For a test's HTTPS server. Node makes keys but no certificates, and not every machine has openssl. */
export function selfSignedCertificate(): { key: string; cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const serialNumber = der(0x02, Buffer.from([1]));
  const validity = sequence(time('000101000000Z'), time('491231000000Z'));
  const keyInfo = publicKey.export({ type: 'spki', format: 'der' });
  const claims = sequence(serialNumber, ECDSA_WITH_SHA256, LOCALHOST, validity, LOCALHOST, keyInfo);
  // A bit string starts with its number of unused bits, here 0.
  const signature = der(0x03, Buffer.from([0]), sign('sha256', claims, privateKey));
  return {
    key: String(privateKey.export({ type: 'pkcs8', format: 'pem' })),
    cert: new X509Certificate(sequence(claims, ECDSA_WITH_SHA256, signature)).toString(),
  };
}
